/*
 * Runs both drafting calls through the API caller against a real repository with an origin, and
 * checks the returned text as well as the prompt that reached the agent. One helper builds the
 * sandbox, repository and session anew for each test. The agent's answer must be set before the
 * draft that needs it, while the refusals need none, because they happen before the agent is
 * asked.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { agentLog, git, makeRepo, openSandbox, steerAgent } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";

async function open(run: string[]) {
  const sandbox = openSandbox({ apply: true });
  // With colour forced on, the prompt checks hold only if the diff is read without colour codes.
  // "Theirs" is pushed before the test's own commands run, so origin/main already contains it.
  const push = ["config color.ui always", "commit -q --allow-empty -m Theirs", "push -q origin main"];
  const repo = await makeRepo({ sandbox, origin: true, run: [...push, ...run] });
  const ctx = createServerContext(defaultConfig());
  const { id: sessionId } = await (await ctx.getFocusStore()).createFrom("", { workingProjectDir: repo });
  const prompt = () => String(agentLog(sandbox.agentDir).findLast(({ event }) => event === "print")?.prompt);
  return { sandbox, repo, sessionId, prompt, drafts: createAppCaller(ctx).focus.git };
}

it("drafts a commit message from the staged changes", async () => {
  const { sandbox, repo, sessionId, prompt, drafts } = await open([]);
  await expect(drafts.draftMessage({ sessionId })).rejects.toMatchObject({
    code: "BAD_REQUEST",
    message: "Nothing is staged",
  });
  // At 70,000 characters the diff exceeds the 60,000 that a prompt may hold, so it must be cut.
  writeFileSync(join(repo, "long"), "x".repeat(70_000));
  await git(repo, "add", "long");
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: "Add a long file\n" }] });
  expect(await drafts.draftMessage({ sessionId })).toEqual({ available: true, text: "Add a long file" });
  expect(prompt()).toContain("Recent subjects:\nTheirs\nStart\n\nStaged diff:\ndiff --git");
  expect(prompt()).toMatch(/x\n\(diff truncated\)$/);
});

it("drafts a pull request from the branch's own commits, even if the local base is outdated", async () => {
  // Moves local main back to before "Theirs" while origin/main still has it. Comparing with the
  // local branch would list "Theirs" among the commits.
  const run = ["checkout -q -b next", "branch -q -f main HEAD~1", "commit -q --allow-empty -m Ours"];
  const { sandbox, sessionId, prompt, drafts } = await open(run);
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: " One line " }] });
  const draft = (base: string) => drafts.draftPr({ sessionId, base });
  expect(await draft("main")).toEqual({ available: true, title: "One line", body: "" });
  expect(prompt()).toContain("Commits:\nOurs\n\nFiles:\n\n\nDiff:");
  await expect(draft("next")).rejects.toThrow("Nothing on this branch beyond next");
  await expect(draft("gone")).rejects.toThrow("No branch named gone.");
  await expect(draft("-x")).rejects.toThrow("Invalid base branch");
});
