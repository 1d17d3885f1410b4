import { existsSync, symlinkSync } from "node:fs";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  answerTool,
  makeRepo,
  openPage,
  openSandbox,
  openTeamCloud,
  runProgram,
  type Sandbox,
  serveOverSsh,
  startServer,
  steerAgent,
} from "../bench/index.js";

/** Without a CLAUDE.md, an agent would be asked to write one. */
const files = { "CLAUDE.md": "Be brief." };

const wizard = (page: Page) => page.getByRole("dialog", { name: "Add a project", exact: true });
const button = (page: Page, name: string | RegExp) => wizard(page).getByRole("button", { name, exact: true });
const says = (page: Page, text: string) => wizard(page).getByText(text).waitFor();
/** The first steps would cover the page. */
const dismissFirstSteps = (sandbox: Sandbox) =>
  runProgram(sandbox, ["config", "set", "getStartedDismissed", "true"]);
const openWizard = (page: Page) => page.getByRole("button", { name: "+ Project", exact: true }).click();
const choose = (page: Page, option: string) => wizard(page).getByRole("radio", { name: option }).check();
const activeProject = (page: Page, name: string) =>
  page.locator("[aria-current=true]").filter({ hasText: name }).waitFor();

async function pickFolder(page: Page, ...path: string[]): Promise<void> {
  await openWizard(page);
  await choose(page, "A folder I already have");
  for (const name of path.slice(0, -1)) await button(page, name).dblclick();
  await button(page, path.at(-1) ?? "").click();
  await button(page, "Select").click();
}

/** Completes the wizard from its third step, for a project that stays on this machine. */
async function finish(page: Page, name: string): Promise<void> {
  await says(page, "Scope needs Voxbury. Turn it on in Settings → Connections → Voxbury.");
  await button(page, "Next").click();
  await button(page, "Finish").click();
  await activeProject(page, name);
  await page.getByRole("heading", { name: "Backlog" }).waitFor();
}

async function projectsOf(sandbox: Sandbox): Promise<string> {
  return (await runProgram(sandbox, ["list"])).stdout;
}

/** Links programs of this machine into a sandbox whose `PATH` contains nothing else. */
function provide(sandbox: Sandbox, ...programs: string[]): void {
  const folders = (process.env.PATH ?? "").split(delimiter).filter((folder) => folder !== sandbox.binDir);
  for (const program of programs) {
    const path = folders.map((folder) => join(folder, program)).find((file) => existsSync(file));
    symlinkSync(path ?? "", join(sandbox.binDir, program));
  }
}

it("adds projects, and explains why a folder can't be added", async () => {
  const sandbox = openSandbox();
  for (const at of ["code/shop", "old/shop"]) {
    await makeRepo({ sandbox, at: join(sandbox.home, at), files: { ...files, "site/a.txt": "a" } });
  }
  await dismissFirstSteps(sandbox);
  provide(sandbox, "node", "tmux");
  const { url } = await startServer(sandbox, { env: { PATH: sandbox.binDir } });
  const page = await openPage(url);
  await page.getByRole("heading", { name: "All Projects" }).waitFor();

  await pickFolder(page, "code", "shop");
  await says(page, "Git can't be started. Install git (xcode-select --install on macOS).");
  expect(await button(page, "Next").isDisabled()).toBe(true);
  provide(sandbox, "git");
  await button(page, "Check again").click();
  await says(page, "This folder has no git origin.");
  await button(page, "Next").click();
  await says(page, "Cloud sync is not configured.");
  await button(page, 'Create "shop"').click();
  await finish(page, "shop");

  await pickFolder(page, "code", "shop");
  await says(page, "This folder is already in your sidebar as shop.");
  await button(page, "Browse").click();
  await button(page, "shop").waitFor();
  await button(page, "Close list").click();
  await button(page, "Open it").click();
  await activeProject(page, "shop");

  await pickFolder(page, "old", "shop", "site");
  await says(page, "This is a part of the repository shop. Tasks need the whole of it");
  await button(page, "Choose shop").click();
  await says(page, "This folder has no git origin.");
  await button(page, "Next").click();
  await button(page, 'Create "shop"').click();
  await says(page, 'A project named "shop" is already on this machine. Choose another name.');
  // The button was disabled during the check, and gets the focus back.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Create "shop"');
  await wizard(page).getByLabel("Name").fill("Old shop");
  // The page keeps polling the list of projects. That must not reset the name that the user typed.
  expect(await runProgram(sandbox, ["add", await makeRepo({ sandbox, files })])).toMatchObject({ code: 0 });
  await page
    .getByTitle("repo")
    .or(page.getByText("repo", { exact: true }))
    .first()
    .waitFor();
  await button(page, 'Create "Old shop"').click();
  await finish(page, "Old shop");
  expect(await projectsOf(sandbox)).toContain(join(sandbox.home, "old/shop"));
});

it("creates a project in a new folder by keyboard alone", async () => {
  const sandbox = openSandbox();
  await dismissFirstSteps(sandbox);
  const page = await openPage((await startServer(sandbox)).url);
  const keys = async (...names: string[]) => {
    for (const name of names) await page.keyboard.press(name);
  };
  await page.getByRole("button", { name: "+ Project", exact: true }).focus();
  await keys("Enter");
  await wizard(page).waitFor();
  // The first Tab only reaches the close button.
  await keys("Tab", "Tab", "Space", "Tab");
  // "+ New Folder" is disabled until the folders are loaded.
  await button(page, "Parent folder").waitFor();
  await button(page, "+ New Folder").focus();
  await keys("Enter");
  await page.getByRole("dialog", { name: "New folder" }).waitFor();
  await page.keyboard.type("fresh");
  await keys("Enter");
  await wizard(page).locator("[data-row][aria-pressed=true]").waitFor();
  await button(page, "Select").focus();
  await keys("Enter");
  await says(page, "This folder isn't kept with git");
  await button(page, "Next").focus();
  await keys("Enter", "Tab");
  await page.keyboard.type("Brand new");
  await keys("Enter");
  await finish(page, "Brand new");
  expect(await projectsOf(sandbox)).toContain(join(sandbox.home, "fresh"));
});

it("joins and clones the team's projects, and explains why some can't be cloned", async () => {
  const sandbox = openSandbox();
  const cloud = await openTeamCloud();
  const share = async (slug: string, name: string) => {
    serveOverSsh(sandbox, "host.test", `${slug}.git`, await makeRepo({ sandbox, files }));
    cloud.addProject(slug, { name, repo_url: `git@host.test:${slug}.git` });
  };
  await share("shop", "Shop");
  await share("blog", "Blog");
  await share("taken", "Taken");
  cloud.addProject("notes", { name: "Notes" });
  const origin = "remote add origin ssh://git@host.test/shop.git";
  await makeRepo({ sandbox, at: join(sandbox.home, "mine"), files, run: [origin] });
  await makeRepo({ sandbox, at: join(sandbox.home, "taken"), files });
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  await dismissFirstSteps(sandbox);
  const page = await openPage((await startServer(sandbox)).url);

  await pickFolder(page, "mine");
  await says(page, "Git origin: ssh://git@host.test/shop.git");
  await button(page, "Next").click();
  await says(page, "Matches this folder");
  expect(await wizard(page).getByText("Create a new project").count()).toBe(0);
  await button(page, 'Join "Shop"').click();
  await button(page, "Skip").click();
  await button(page, "+ Add SSH target").click();
  await button(page, "Finish").click();
  const question = page.getByRole("dialog", { name: "Unsaved changes" });
  await question.getByRole("button", { name: "Discard and leave" }).click();
  await activeProject(page, "Shop");

  await openWizard(page);
  await choose(page, "Clone it for me");
  await button(page, "Next").click();
  await button(page, /^Taken/).click();
  await says(page, `A different folder already exists at ${join(sandbox.home, "taken")}.`);
  expect(await button(page, 'Join "Taken"').isDisabled()).toBe(true);
  await button(page, /^Notes/).click();
  await says(page, "Notes has no repository URL on Voxbury");
  expect(await button(page, 'Join "Notes"').isDisabled()).toBe(true);
  await button(page, /^Blog/).click();
  await says(page, `Clone into ${join(sandbox.home, "blog")}`);
  await button(page, 'Join "Blog"').click();

  const found = {
    id: "M",
    name: "Build",
    startWeek: null,
    endWeek: null,
    start: null,
    due: null,
    sourceRef: "1",
  };
  const item = { id: "S", title: "Articles", description: "", milestoneId: "M", sourceRef: "1 Build" };
  const answer = { milestones: [found], items: [item], exclusions: [], dateNote: null };
  steerAgent(sandbox.agentDir, {
    printAnswers: [{ match: "statement of work", answer: JSON.stringify(answer) }],
  });
  const contract = { name: "sow.md", mimeType: "text/markdown", buffer: Buffer.from("1 Build") };
  await wizard(page).locator("input[type=file]").setInputFiles(contract);
  await button(page, "Extract scope").click();
  await button(page, "Save scope").waitFor();
  await page.keyboard.press("Escape");
  const loss = page
    .getByRole("dialog")
    .filter({ hasText: "The scope draft is not saved. Close and lose it?" });
  await loss.getByRole("button", { name: "Cancel" }).click();
  await button(page, "Save scope").click();
  await button(page, "Finish").click();
  expect(cloud.scopes.get("blog")?.scope?.doc.items).toMatchObject([{ title: "Articles" }]);
  await activeProject(page, "Blog");
  expect(await readdir(join(sandbox.home, "blog"))).toContain("CLAUDE.md");
  expect(await readdir(sandbox.home)).not.toContain("notes");

  // The user can close the wizard while Plenara clones, and still sees an error.
  answerTool(sandbox, { tool: "ssh", delayMs: 1_000, exit: 1, stderr: "ERROR: the host is closed\n" });
  await openWizard(page);
  await choose(page, "Clone it for me");
  await button(page, "Browse").last().click();
  await button(page, "mine").click();
  await button(page, "Use this folder").click();
  await button(page, "Next").click();
  await button(page, /^Taken/).click();
  await button(page, 'Join "Taken"').click();
  await button(page, "Joining…").waitFor();
  await page.keyboard.press("Escape");
  await wizard(page).waitFor({ state: "detached" });
  await page.getByText("Git clone failed: ").waitFor();
  expect(await readdir(join(sandbox.home, "mine"))).not.toContain("taken");
});

it("runs no hook of a new project before the user allows its folder, and lets them undo that", async () => {
  const sandbox = openSandbox();
  const repo = await makeRepo({ sandbox, at: join(sandbox.home, "hooked"), files });
  const mark = join(sandbox.home, "hook-ran");
  for (const hook of ["post-index-change", "post-checkout", "reference-transaction", "fsmonitor"]) {
    await writeFile(join(repo, ".git/hooks", hook), `#!/bin/sh\ntouch ${mark}\n`, { mode: 0o755 });
  }
  const config = join(repo, ".git/config");
  const sound = await readFile(config, "utf8");
  await writeFile(config, "[core\n");
  await dismissFirstSteps(sandbox);
  const page = await openPage((await startServer(sandbox)).url);

  // Git settings that can't be parsed could contain anything, so the user has to review them.
  await pickFolder(page, "hooked");
  await button(page, "Review").click();
  await page.getByRole("dialog", { name: /^(Folder settings|Allow hooked)/ }).waitFor();
  await writeFile(config, `${sound}[core]\n\tfsmonitor = .git/hooks/fsmonitor\n`);
  await page.keyboard.press("Escape");
  await says(page, "This folder has no git origin.");
  await button(page, "Next").click();
  await button(page, 'Create "hooked"').click();
  await finish(page, "hooked");
  await page.getByRole("button", { name: "Review" }).first().click();
  expect(existsSync(mark)).toBe(false);
  await page.getByRole("button", { name: "Allow", exact: true }).click();
  await page.getByText("hooked allowed.").waitFor();

  await page.keyboard.press("Control+Shift+S");
  const settings = page.getByRole("dialog", { name: "Settings", exact: true });
  await settings.getByRole("button", { name: "This machine", exact: true }).click();
  await settings.getByRole("button", { name: "Remove" }).click();
  await page.getByRole("dialog", { name: "Remove folder" }).getByRole("button", { name: "Remove" }).click();
  await settings.getByText("No folders allowed yet.").waitFor();
});
