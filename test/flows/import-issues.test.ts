/*
 * Imports GitHub issues as cards through the browser, with prepared answers in place of the gh
 * tool and the agent. The test switches the integration on, imports three of four issues, and
 * edits one card while an agent still rewrites the prompts. It then opens the import again to see
 * which issues are hidden or marked, and starts a card to check what its agent receives. The
 * prepared answers must be in place before the server starts, since its first steps already work
 * on a leftover card.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { agentEvent, answerTool, git, startServer, steerAgent, toolCalls } from "../bench/index.js";
import { openBoard } from "./board-page.js";
import { openSite } from "./session-server.js";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
/**
 * All issues share one update time by default, so a test marks an issue as changed by passing a
 * later one.
 */
const issue = (number: number, updatedAt = "2026-03-01T00:00:00Z") => ({
  number,
  title: `Issue ${number}`,
  url: `https://github.com/acme/shop/issues/${number}`,
  updatedAt,
});

it("creates cards from a repository's issues, and gives their agents the whole discussion", async () => {
  const site = await openSite();
  const { sandbox, repo } = site;
  // The cards must take the repository's real branch as their base, so it gets a name other than
  // "main".
  await git(repo, "branch", "-m", "main", "master");
  await git(repo, "remote", "set-url", "origin", "git@github.com:acme/shop.git");
  // Called again later in the test to change what the tool reports.
  const list = (issues: object[]) =>
    answerTool(sandbox, { tool: "gh", args: ["issue", "list"], stdout: JSON.stringify(issues) });
  answerTool(sandbox, { tool: "gh", args: ["--version"] }, { tool: "gh", args: ["auth", "status"] });
  list([1, 2, 3, 4].map((number) => issue(number)));
  // Issue 4 gets no detailed answer, because it is never imported.
  for (const number of [1, 2, 3]) {
    const comments = [
      { author: { login: "ann" }, body: "It is the tax.", createdAt: "2026-03-02T00:00:00Z" },
    ];
    const whole = { ...issue(number), body: "The total is wrong.", comments };
    answerTool(sandbox, { tool: "gh", args: ["issue", "view", `${number}`], stdout: JSON.stringify(whole) });
  }
  // The delay leaves time to edit the second card before the agent's answer arrives.
  steerAgent(sandbox.agentDir, {
    printAnswers: [{ match: "prompt editor", delayMs: 3_000, answer: "reply: Done." }],
  });
  // A server that was stopped in the middle of the work has left this card.
  const linkedTask = { provider: "gitlab", id: "9", url: "", title: "Old", enhancePending: true } as const;
  const leftOver = await site.addCard({ title: "Old", columnId: "review", linkedTask });
  const server = await startServer(sandbox);
  const page = await openBoard(server.url);
  await page.keyboard.press("Control+Shift+S");
  await page.getByRole("dialog").getByRole("button", { name: "Connections", exact: true }).click();
  const tab = page.getByRole("dialog").getByRole("button", { name: "Integrations", exact: true });
  const gitHub = page.getByRole("switch", { name: "GitHub" });
  // The dialog shows either a tab or the switch itself. Waiting for whichever comes first is
  // needed, because isVisible answers at once.
  await tab.or(gitHub).first().waitFor();
  if (await tab.isVisible()) await tab.click();
  // Both changes must be stored, although the second one starts before the first is saved.
  await gitHub.click();
  await page.getByRole("switch", { name: "GitLab" }).click();
  await button(page, "Close").click();

  await expect
    .poll(() => JSON.parse(readFileSync(join(sandbox.dataDir, "config.json"), "utf8")).integrations)
    .toEqual({ github: { enabled: true }, gitlab: { enabled: true } });

  const openImport = async () => {
    await button(page, "Task ▾").click();
    await page.getByRole("menuitem", { name: "Import from GitHub" }).click();
  };
  await openImport();
  await page.getByText("Issue 4").waitFor();
  for (const number of [1, 2, 3]) await page.getByRole("checkbox", { name: `Issue ${number}` }).click();
  await button(page, "Import 3").click();
  await page.getByText("Imported 3 tasks. Enhancing prompts in the background…").waitFor();
  // The cards exist as soon as the message shows, before their prompts are rewritten.
  const cards = await site.board.getCards("backlog");
  expect(cards.map(({ title, baseRef }) => [title, baseRef])).toEqual(
    [1, 2, 3].map((number) => [`#${number} Issue ${number}`, "master"]),
  );
  const [first, second] = cards;
  if (!first || !second) throw new Error("No cards");
  // The user's own text must win over the answer that is still on its way.
  await site.board.updateCard(second.id, { prompt: "Mine." });
  const marks = async () =>
    (await site.board.getCards("backlog")).map((card) => card.linkedTask?.enhancePending);
  // The mark is set to false rather than removed, also on the card whose prompt was kept.
  await expect.poll(marks, { timeout: 30_000 }).toEqual([false, false, false]);
  expect((await site.card(first.id))?.prompt).toMatch(/^An agent wrote this .*\n\nreply: Done\.$/);
  expect((await site.card(second.id))?.prompt).toBe("Mine.");

  // Issue 2 is now newer than its card, so it is offered again. Issues 1 and 3 are unchanged and
  // make up the two hidden ones.
  list([issue(1), issue(2, "2026-03-09T00:00:00Z"), issue(3), issue(4)]);
  await openImport();
  await page.getByText("Updated since import").waitFor();
  await page.getByText("2 already on the board are hidden.").waitFor();
  await button(page, "Cancel").click();

  await page.getByText("#1 Issue 1").click();
  await button(page, "Start Task").click();
  // The worktree's path contains the card's id, which tells this start apart from those of other
  // agents.
  const { cwd } = await agentEvent(sandbox.agentDir, "start", ({ cwd }) => String(cwd).includes(first.id));
  const task = readFileSync(join(String(cwd), "LINKED-TASK.md"), "utf8");
  expect(task).toContain("It is the tax.");
  // Nobody touched the leftover card, so its mark must have been cleared by the server itself.
  await expect
    .poll(async () => (await site.card(leftOver))?.linkedTask?.enhancePending, { timeout: 30_000 })
    .toBe(false);
  expect(toolCalls(sandbox, "gh").at(-1)?.args).toContain("acme/shop");
});
