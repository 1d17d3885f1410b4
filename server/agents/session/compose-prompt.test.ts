import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import type { Card } from "../../../common/records/board.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import type { AgentsContext } from "../context.js";
import { type CardSession, getSessionContext } from "./card-session.js";
import { composeBatchPrompt, composePrompts, prepareAccessLines } from "./compose-prompt.js";
import { writeProjectSecrets } from "./secrets/store.js";

let ctx: AgentsContext;
let workspace: string;

beforeEach(async () => {
  workspace = openSandbox({ apply: true }).tmpDir;
  vi.stubEnv("VOXBURY_API_TOKEN", "token");
  const context = createServerContext({
    ...defaultConfig(),
    marrowbyBaseUrl: "https://tickets.example.test",
    marrowbyApiToken: "token",
    cloud: { enabled: true, workersUrl: "https://cloud.example.test", mcpTransport: "http" },
  });
  ctx = {
    ...context,
    lab: { ...context.lab, labBlock: async () => "BOARDS" },
    designs: {
      ...context.designs,
      designSkillInstruction: (skills, finished) =>
        skills.includes("dna") ? `DESIGN ${finished ?? "new"}\n\n` : "",
    },
  };
  await ctx.registry.add(getDesignDnaRepoDir(), "Site");
  await ctx.registry.updateMeta("site", {
    context7Keywords: ["react 19", "vite"],
    chromeDevtoolsUrl: "http://localhost:3000",
  });
});

async function sessionOf(changes: Partial<Card>): Promise<CardSession> {
  const project = await ctx.registry.get("site");
  if (!project) throw new Error("no project");
  const now = new Date().toISOString();
  const card: Card = {
    ...{
      id: "a1b2c",
      title: "Login",
      prompt: "Do it.",
      columnId: "backlog",
      isolation: "worktree",
      tags: [],
    },
    ...{ baseRef: "main", autoReview: false, createdAt: now, updatedAt: now },
    ...changes,
  };
  return { ...(await getSessionContext(ctx, "site", project, card.id)), card };
}

async function promptsOf(changes: Partial<Card>, override?: string, { isUnattended = false } = {}) {
  const parts = {
    workspace,
    access: await prepareAccessLines("site"),
    knowledge: { memory: "MEMORY\n\n", scope: "SCOPE\n\n" },
    emulatorLine: "EMULATOR",
  };
  const session = await sessionOf(changes);
  return {
    single: await composePrompts(ctx, session, { ...parts, override, isUnattended }),
    batch: await composeBatchPrompt(ctx, session, parts),
  };
}

/** Returns the first two words of each paragraph. */
const outline = (text = "") => text.split("\n\n").map((block) => block.split(/\s/, 2).join(" "));

const EVERYTHING: Partial<Card> = {
  autoCommit: true,
  skills: ["frontend-design-engine", "dna", "seo"],
  mcps: ["docs", "board"],
  preCommands: [" /review ", "", "//plan", "/ "],
};

it("puts everything that the agent should know before the card's prompt, in a fixed order", async () => {
  await writeProjectSecrets("site", {
    ssh: [{ alias: "web", host: "example.test", user: "deploy", identityFile: "/home/me/.ssh/id" }],
    testAccounts: [
      { label: "Admin", url: "http://localhost:3000/admin", username: "admin", password: "hidden" },
    ],
  });
  expect(outline((await promptsOf(EVERYTHING)).single.at(-1)), "without git").not.toContain(
    "IMPORTANT: After",
  );
  mkdirSync(join(workspace, ".git"));
  const { single, batch } = await promptsOf(EVERYTHING);
  expect(single.slice(0, -1)).toEqual(["/review", "/plan"]);
  const text = single.at(-1);
  const task = ["DESIGN new", "Use these", "IMPORTANT: After", "BOARDS", "Do it."];
  expect(outline(text)).toEqual([
    ...["EMULATOR", "When testing", "Test logins", "SSH access", "MEMORY", "SCOPE", "IMPORTANT: Before"],
    ...["Marrowby time", "Use these", ...task],
  ]);
  expect(text).toContain("Use these MCP servers when relevant for this task: docs, board.\n\n");
  expect(text).toContain("Use these skills for this task: dna, seo\n\n");
  expect(text).toContain("\nNever stage a file with a time after `.conflict.` in its name");
  expect(text).not.toContain("hidden");

  expect(outline(batch)).toEqual([
    ...["Test logins", "SSH access", "EMULATOR", "When testing", "MEMORY", "SCOPE", "IMPORTANT: Before"],
    ...["Marrowby time", ...task],
  ]);
  expect(batch).not.toContain("stage the specific paths");
});

it.each<[string, Partial<Card>, string[]]>([
  ["in several repositories has no boards", { repos: ["api"] }, ["Marrowby time", "Do it."]],
  ["of another agent has no tickets", { agent: "cursor" }, ["BOARDS", "Do it."]],
  ["of a chip has no tickets", { tools: ["Read"] }, ["BOARDS", "Do it."]],
  [
    "that revises a design says so",
    { skills: ["dna"], notes: JSON.stringify({ designLink: { designCardId: "x" } }) },
    ["Marrowby time", "DESIGN commented", "Use these", "BOARDS", "Do it."],
  ],
  [
    "that changes a live site says that its pages are published",
    { skills: ["dna"], siteId: "s1" },
    ["Marrowby time", "DESIGN published", "Use these", "BOARDS", "Do it."],
  ],
])("a card %s", async (_, changes, expected) => {
  const { single } = await promptsOf(changes);
  expect(outline(single[0]).slice(5)).toEqual(expected);
});

it.each<[string, Partial<Card>, string]>([
  ["its only repository", {}, ".gitmodules"],
  ["one of its repositories", { repos: ["api", "web"] }, "web/.gitmodules"],
])("explains how to get the submodules of %s", async (_, changes, file) => {
  mkdirSync(join(workspace, "web"));
  writeFileSync(join(workspace, file), "");
  const { single, batch } = await promptsOf(changes);
  for (const text of [single[0], batch]) expect(text).toContain("`git submodule update --init <folder>`");
});

it("names the card's ticket, and accepts another prompt", async () => {
  const ticket = { marrowbyIssueKey: "WEB-1", marrowbyIssueTitle: "Sign in" };
  const { single } = await promptsOf(ticket, "Revise it.");
  expect(single[0]).toContain("This card is linked to Marrowby ticket WEB-1 (Sign in). Use it: ");
  expect(single[0]?.endsWith("\n\nBOARDS\n\nRevise it.")).toBe(true);
});

it.each([
  ["with a ticket", { marrowbyIssueKey: "WEB-1" }],
  ["without one", {}],
])("never makes an unattended agent wait for an answer, for a card %s", async (_, card) => {
  const waits = /\bI (agree|say)\b|Ask me/;
  expect((await promptsOf(card)).single[0]).toMatch(waits);
  expect((await promptsOf(card, undefined, { isUnattended: true })).single[0]).not.toMatch(waits);
});

it.each([
  ["here", true, "Read the files in `example/`.", false],
  ["missing", false, "Read the files in `example/`.", true],
  ["missing, and nobody speaks of them", false, "Make the title bigger.", false],
])("tells a design's agent if the client's files are missing: %s", async (_, areHere, prompt, isTold) => {
  if (areHere) mkdirSync(join(workspace, "example", "logo"), { recursive: true });
  const { single, batch } = await promptsOf({ prompt });
  for (const text of [single[0], batch])
    expect(text?.startsWith("The client's files are not here")).toBe(isTold);
});
