/*
 * Tests the exports to Google with a steered agent in a sandbox, whose answers are set in advance
 * and whose log shows how it was started. No Google file is created.
 */
import { beforeEach, expect, it } from "vitest";
import { agentLog, openSandbox, type Sandbox, steerAgent } from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "../../agents/agent/agent-binary.js";
import { documentPrompt } from "./export-prompts.js";
import { exportToGoogleDoc, exportToGoogleSheet } from "./google-documents.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  // Each test has its own sandbox with its own agent, so a location remembered from the test
  // before must be forgotten.
  resetClaudeBinCache();
});

it("accepts only the address of a Google Sheet, and gives the agent only one tool, whatever the user allows", async () => {
  // Only the first address passes. The others have the path of a document, a host that merely
  // begins like Google's, and http instead of https.
  const answers = [
    ["https://docs.google.com/spreadsheets/d/1", "exported"],
    ["https://docs.google.com/document/d/1", "failed"],
    ["https://docs.google.com.evil.test/spreadsheets/d/1", "failed"],
    ["http://docs.google.com/spreadsheets/d/1", "failed"],
  ] as const;
  for (const [sheetUrl, status] of answers) {
    steerAgent(sandbox.agentDir, {
      printAnswers: [{ match: "Google Sheet", answer: { sheetUrl, ok: true } }],
    });
    expect(await exportToGoogleSheet({ title: "Plan", csv: "a,b" })).toMatchObject({ status });
  }
  const start = agentLog(sandbox.agentDir).find(({ event }) => event === "start");
  // Compares the complete list of arguments, so one more allowed tool would fail the test.
  expect(start?.args).toEqual([
    ...["--print", "--output-format", "json", "--no-session-persistence", "--tools", ""],
    ...["--allowedTools", "mcp__claude_ai_Google_Drive__create_file", "--disable-slash-commands"],
    ...["--setting-sources", "project", "--settings", '{"cleanupPeriodDays":30}'],
    ...["--append-system-prompt", expect.stringContaining("exactly one Google Sheet")],
  ]);
  expect(start?.env).toContain("ENABLE_TOOL_SEARCH");
});

it("reports why Claude created no file", async () => {
  steerAgent(sandbox.agentDir, { printAnswers: [{ fail: "You've hit your limit" }] });
  const reason = "You've hit your limit";
  // A sheet has no substitute file, so it just fails. A document becomes a Word file and keeps the
  // reason.
  expect(await exportToGoogleSheet({ title: "Plan", csv: "a,b" })).toEqual({ status: "failed", reason });
  const made = await exportToGoogleDoc({ title: "Plan", body: "Text" });
  expect(made).toMatchObject({ status: "local", reason });
});

it("lists the first 20 places that violate the brand guide, and counts the others", () => {
  const findings = Array.from({ length: 23 }, (_, index) => ({
    rule: "x",
    line: index + 1,
    detail: "Mend.",
  }));
  const prompt = documentPrompt({ title: "Plan", body: "Text" }, { rules: "RULES", findings });
  // The rules come first, separated from the corrections by one blank line.
  expect(prompt).toMatch(/^RULES\n\nThe content below breaks/);
  expect(prompt).toContain("- line 20: Mend.\n- and 3 more of the same kinds\n\nCreate ONE branded");
});
