import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  apiOf,
  endTmuxServers,
  git,
  makeRepo,
  openPlace,
  openTeamCloud,
  runProgram,
  startServer,
} from "../bench/index.js";
import { cardOf, columnOf } from "./board-page.js";
import { collectNews } from "./news.js";
import { LOST_SERVER, openReadable, terminalText } from "./terminal-page.js";

/**
 * All that an ordinary day brings up by itself. Each line costs everybody a look, every day: whoever adds one says here what
 * it is good for.
 */
const BELONGS = [
  // Somebody has opened them.
  /^Dialog: (Add a project|New Task)$/,
  // The open card says whose turn it is.
  /^(Needs input: the agent waits for your answer|Awaiting review)$/,
  // A completion can take minutes.
  /^Completing this card /,
  // Where the work is now, and whether others have it.
  /^Raise the price Merged into main, not pushed\.$/,
  /^Name the colours Merged into main\.$/,
  /^Name the colours Pushed 'main' to origin\. /,
  // From then on each completion reaches other people.
  /^Completing a card on this computer pushes its base branch\. /,
  // Of the test's machine this is true.
  /^\d+ tools are missing or unreachable\. /,
];

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

async function startTask(page: Page, title: string, prompt: string): Promise<void> {
  await page.keyboard.press("c");
  await page.getByLabel("Prompt", { exact: true }).fill(prompt);
  await page.getByLabel("Title", { exact: true }).fill(title);
  await page.keyboard.press("Control+Enter");
}

it("tells and asks nothing on an ordinary day but what belongs there", async () => {
  const place = openPlace();
  const cloud = await openTeamCloud();
  const files = { "CLAUDE.md": "Be brief.", "price.txt": "119" };
  const shop = await makeRepo({ place, origin: true, at: join(place.home, "shop"), files });
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(place, ["config", "set", "cloud", JSON.stringify(settings)]);
  await runProgram(place, ["config", "set", "getStartedDismissed", "true"]);
  const server = await startServer(place);
  const page = await openReadable("about:blank", { expectErrors: LOST_SERVER });
  const told = await collectNews(page.context());
  await page.goto(server.url);

  await press(page, "+ Project");
  await page.getByRole("radio", { name: "A folder I already have" }).check();
  for (const name of ["shop", "Select", "Next", 'Create "shop"', "Skip", "Finish"]) await press(page, name);
  await columnOf(page, "Backlog").waitFor();

  await startTask(page, "Raise the price", "write: price.txt 129\nask: In euros? | Yes | No\nreply: Raised.");
  await cardOf(page, "Raise the price").filter({ hasText: "Needs input" }).click();
  const terminal = terminalText(page.getByRole("region", { name: "Terminal", exact: true }));
  await expect.poll(terminal, { timeout: 30_000 }).toContain("to navigate");
  await page.keyboard.press("1");
  await page.getByText("Awaiting review").first().waitFor();
  await press(page, "Complete");
  await page.getByText("Merged into main, not pushed.").waitFor();
  await columnOf(page, "Done").getByText("Raise the price").waitFor();

  await apiOf(server).project.updateMeta.mutate({ slug: "shop", pushOnComplete: true });
  await startTask(page, "Name the colours", "write: colours.txt Red\ncommit: Name them\nreply: Named.");
  const complete = cardOf(page, "Name the colours").getByRole("button", { name: "Complete" });
  await complete.waitFor();
  // The computer is switched off, and on again in the morning.
  await server.kill();
  endTmuxServers(place.root);
  await startServer(place, { port: server.port });
  await page.reload();
  await page.getByRole("navigation", { name: "Projects" }).getByText("shop").click();
  await complete.click();
  await page.getByText("Pushed 'main' to origin.").waitFor();
  await columnOf(page, "Done").getByText("Name the colours").waitFor();
  expect(await git(shop, "show", "origin/main:colours.txt")).toBe("Red");

  const others = () => [...told].filter((text) => !BELONGS.some((one) => one.test(text)));
  expect(others()).toEqual([]);
  // No such day: somebody has removed the project from the team.
  cloud.projects.clear();
  await expect
    .poll(others, { timeout: 30_000 })
    .toEqual([expect.stringMatching(/^Voxbury doesn't have this/)]);
});
