import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  apiOf,
  endTmuxServers,
  git,
  makeRepo,
  openSandbox,
  openTeamCloud,
  startServer,
  type TeamCloud,
} from "../bench/index.js";
import { cardOf, columnOf } from "./board-page.js";
import { collectNotices } from "./collect-notices.js";
import { LOST_SERVER, openReadable, terminalText } from "./terminal-page.js";

/**
 * Everything that appears by itself on an ordinary day. Each entry takes every user's attention every day, so it needs
 * a reason here.
 */
const EXPECTED = [
  // The user has opened these dialogs.
  /^Dialog: (Add a project|New Task)$/,
  // The open card shows whether the agent waits for the user.
  /^(Needs input: the agent waits for your answer|Awaiting review)$/,
  // The agent ended when the computer was switched off, and the user can resume it here.
  /^(Awaiting review )?Session ended — use Resume to continue this task$/,
  // A completion can take minutes, so the card shows its current step. A text without "…" would be the result of an
  // earlier completion.
  /^Completing this card [^.]*… /,
  // The user needs to know where the work is now, and whether it was pushed.
  /^Raise the price Merged into main, not pushed\.$/,
  /^Name the colours Pushed 'main' to origin\. /,
  // From now on, each completion affects the whole team, because it pushes.
  /^Completing a card on this computer pushes its base branch\. /,
  // The user has to decide whether the file is part of the work, or only an agent's notes.
  /^The card was not completed\. 1 new file in the card's worktree was never committed: colours\.txt\. /,
  // Otherwise two agents could do the same work, and what the user writes here wouldn't reach the other one.
  /^Ann has begun this card on another machine\. /,
  // The user can at once undo a move that was a mistake.
  /^Count the visitors Moved to the trash\. Undo$/,
  // The test's machine really lacks these tools.
  /^\d+ tools are missing or unreachable\. /,
];

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

const openShop = (page: Page) => page.getByRole("button", { name: /^Cloud project shop/ }).click();

async function startTask(page: Page, title: string, prompt: string): Promise<void> {
  await page.keyboard.press("c");
  await page.getByLabel("Prompt", { exact: true }).fill(prompt);
  await page.getByLabel("Title", { exact: true }).fill(title);
  await page.keyboard.press("Control+Enter");
}

/** Opens a team member's computer. `told` collects the notices that its page shows. */
async function openMachine(cloud: TeamCloud, apiToken: string) {
  cloud.tokens.add(apiToken);
  const sandbox = openSandbox();
  const settings = { cloud: { enabled: true, workersUrl: cloud.url, apiToken }, getStartedDismissed: true };
  writeFileSync(join(sandbox.dataDir, "config.json"), JSON.stringify(settings));
  const server = await startServer(sandbox);
  const page = await openReadable("about:blank", { expectErrors: LOST_SERVER });
  const notices = await collectNotices(page.context());
  await page.goto(server.url);
  return { sandbox, server, page, notices };
}

it("shows and asks only what belongs to an ordinary day", async () => {
  const cloud = await openTeamCloud();
  cloud.handle("GET /api/whoami", ({ token }) => ({ json: { name: token } }));
  const [ann, ben] = await Promise.all([openMachine(cloud, "Ann"), openMachine(cloud, "Ben")]);
  const { sandbox, server, page } = ann;
  const files = { "CLAUDE.md": "Be brief.", "price.txt": "119" };
  const shop = await makeRepo({ sandbox, origin: true, at: join(sandbox.home, "shop"), files });

  await press(page, "+ Project");
  await page.getByRole("radio", { name: "A folder I already have" }).check();
  for (const name of ["shop", "Select", "Next", 'Create "shop"', "Skip", "Finish"]) await press(page, name);
  await columnOf(page, "Backlog").waitFor();

  await startTask(page, "Raise the price", "write: price.txt 129\nask: In euros? | Yes | No\nreply: Raised.");
  const bensShop = join(ben.sandbox.home, "shop");
  await git(ben.sandbox.home, "clone", "--quiet", await git(shop, "remote", "get-url", "origin"), bensShop);
  await apiOf(ben.server).project.joinProject.mutate({ slug: "shop", localPath: bensShop });
  await cardOf(page, "Raise the price").filter({ hasText: "Needs input" }).click();
  const terminal = terminalText(page.getByRole("region", { name: "Terminal", exact: true }));
  await expect.poll(terminal, { timeout: 30_000 }).toContain("to navigate");
  await page.keyboard.press("1");
  await page.getByText("Awaiting review").first().waitFor();
  await press(page, "Complete");
  await page.getByText("Merged into main, not pushed.").waitFor();
  await columnOf(page, "Done").getByText("Raise the price").waitFor();

  // The notice has reminded the user to push.
  await git(shop, "push", "--quiet");
  await apiOf(server).project.updateMeta.mutate({ slug: "shop", pushOnComplete: true });
  await startTask(page, "Name the colours", "write: colours.txt Red\nreply: Named.");

  // Meanwhile a colleague moves a card to the trash, opens this one and pushes a commit.
  const card = { slug: "shop", columnId: "backlog", baseRef: "main", isolation: "worktree" } as const;
  const idea = { title: "Count the visitors", prompt: "Count them.", autoReview: true };
  await apiOf(ben.server).board.createCard.mutate({ ...card, ...idea });
  await openShop(ben.page);
  await cardOf(ben.page, idea.title).click({ button: "right" });
  await ben.page.getByRole("menuitem", { name: "Move to Trash" }).click();
  await ben.page.getByText("Moved to the trash.").waitFor();
  await cardOf(ben.page, "Name the colours").click();
  await ben.page.getByText("Ann has begun this card on another machine.").waitFor();
  await git(bensShop, "pull", "--quiet");
  await git(bensShop, "commit", "--quiet", "--allow-empty", "--message=Look");
  await git(bensShop, "push", "--quiet");

  const colours = cardOf(page, "Name the colours");
  await colours.getByRole("button", { name: "Complete" }).waitFor();
  // The user switches the computer off, and on again in the morning.
  await server.kill();
  endTmuxServers(sandbox.root);
  await startServer(sandbox, { port: server.port });
  await page.reload();
  await openShop(page);
  await colours.click();
  for (const name of ["Complete", "Include it and complete"]) await press(page, name);
  await page.getByText("Pushed 'main' to origin.").waitFor();
  await columnOf(page, "Done").getByText("Name the colours").waitFor();
  expect(await git(shop, "show", "origin/main:colours.txt")).toBe("Red");
  expect(await git(shop, "log", "--format=%s", "origin/main")).toContain("Look");
  await ben.page.getByText("Ann has begun this card").waitFor({ state: "detached" });

  const others = () =>
    [...ann.notices, ...ben.notices].filter((text) => !EXPECTED.some((one) => one.test(text)));
  expect(others()).toEqual([]);
  // This is no ordinary event, so it must be shown: a colleague has removed the project from the team.
  await ben.page.close();
  cloud.projects.clear();
  await expect
    .poll(others, { timeout: 30_000 })
    .toEqual([expect.stringMatching(/^Voxbury doesn't have this/)]);
});
