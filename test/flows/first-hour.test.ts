/*
 * Drives a browser through a user's first hour, against a server started in a sandbox: a failed
 * and a repeated installation, a project made from an existing folder, one task without git and
 * one with it. The steps form one chain, where later ones build on the files, cards and dialogs
 * that earlier ones left behind. Progress is read both from the page and from the disk, mostly
 * with waits, because the agent and the server work at their own pace.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { git, openSandbox, type Sandbox, startServer, steerAgent } from "../bench/index.js";
import { openReadable, terminalText } from "./terminal-page.js";

/**
 * Replaces the vendor's installer. It fails without network until the returned function is called, and then installs
 * the stand-in agent.
 */
function serveInstaller(sandbox: Sandbox): () => void {
  // Holds the agent's executable outside `binDir` until an installation moves it back.
  const away = join(sandbox.root, "claude-to-install");
  renameSync(join(sandbox.binDir, "claude"), away);
  const curl = join(sandbox.binDir, "curl");
  const answer = (script: string) => {
    writeFileSync(curl, `#!/bin/sh\n${script}\n`);
    chmodSync(curl, 0o755);
  };
  // Exit code 6 is curl's own code for a host that it can't resolve.
  answer("echo 'Could not resolve host: claude.test' >&2; exit 6");
  // The script prints the `mv` command and doesn't run it, just as curl would print a downloaded
  // install script. The agent comes back only when a shell runs that output.
  return () => answer(`echo 'mv "${away}" "${join(sandbox.binDir, "claude")}"'`);
}

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

async function startTask(page: Page, title: string, prompt: string): Promise<void> {
  await page.keyboard.press("c");
  await page.getByLabel("Prompt", { exact: true }).fill(prompt);
  await page.getByLabel("Title", { exact: true }).fill(title);
  await page.keyboard.press("Control+Enter");
}

it("takes a new user from an empty data directory to a merged card, past the usual obstacles", async () => {
  const sandbox = openSandbox();
  const connect = serveInstaller(sandbox);
  steerAgent(sandbox.agentDir, { printAnswers: [{ match: "CLAUDE.md", answer: "# Drafted" }] });
  const shop = join(sandbox.home, "code/shop");
  mkdirSync(shop, { recursive: true });
  writeFileSync(join(shop, "README.md"), "Shop\n");
  const { url } = await startServer(sandbox);
  const page = await openReadable(url);
  await page.getByRole("button", { name: "Do later" }).waitFor();
  await page.keyboard.press("Escape");

  // The installer's error can still be read after it has ended.
  const setUp = page.getByRole("dialog", { name: "Set up Claude Code" });
  await press(page, "Install Claude Code");
  const screen = terminalText(setUp);
  await expect.poll(screen, { timeout: 20_000 }).toContain("Could not resolve host");
  // The button becomes enabled again when the run is over, so the screen read after this wait
  // shows what is left, not what is passing by.
  await expect
    .poll(() => setUp.getByRole("button", { name: "Install Claude Code" }).isEnabled(), { timeout: 20_000 })
    .toBe(true);
  expect(await screen()).toContain("Could not resolve host");
  connect();
  await press(page, "Install Claude Code");
  await setUp.waitFor({ state: "detached" });

  // "Select" takes the folder that the user opened last.
  await page.reload();
  await press(page, "Configure: Add a project");
  await press(page, "+ Add project");
  const wizard = page.getByRole("dialog", { name: "Add a project" });
  await wizard.getByRole("radio", { name: "A folder I already have" }).check();
  await wizard.getByText("Click a folder in the list").waitFor();
  for (const name of ["code", "shop"]) await wizard.getByRole("button", { name, exact: true }).dblclick();
  // "code" has a subdirectory and "shop" has none, so this text proves that the list of "shop" has
  // arrived before "Select" is pressed.
  await wizard.getByText("No subdirectories").waitFor();
  for (const name of ["Select", "Next", 'Create "shop"', "Next"]) await press(page, name);
  await wizard.getByText("Claude writes a CLAUDE.md into the project's folder").waitFor();
  await press(page, "Finish");
  await page.getByRole("region", { name: "shop" }).getByRole("button", { name: "Open its board" }).click();
  await page.getByRole("heading", { name: "Backlog" }).waitFor();
  await expect.poll(() => existsSync(join(shop, "CLAUDE.md")), { timeout: 20_000 }).toBe(true);

  await page.keyboard.press("c");
  const hint = "isn't kept with git, so Claude works in the folder itself.";
  await page.getByText(`${hint} Plenara can't undo what a task does there. In Focus it can.`).waitFor();
  // `count` doesn't wait. The hint above shows that the form is drawn, so 0 means that the field
  // is missing and not just late.
  expect(await page.getByLabel("Base Branch").count()).toBe(0);
  await page.keyboard.press("Escape");
  await startTask(page, "Name the colours", "write: colours.txt Red.\nreply: Named.");
  await expect.poll(() => existsSync(join(shop, "colours.txt")), { timeout: 30_000 }).toBe(true);
  await page.getByRole("navigation", { name: "Projects" }).getByText("1 review").waitFor();

  await git(shop, "init", "--quiet", "--initial-branch=master");
  // CLAUDE.md stays untracked here. The merge at the end therefore meets an untracked file at the
  // same path, which a plain `git merge` refuses to overwrite.
  await git(shop, "add", "README.md", "colours.txt");
  await git(shop, "commit", "--quiet", "-m", "Begin");
  await page.keyboard.press("c");
  await page.getByLabel("Base Branch").waitFor();
  await page.keyboard.press("Escape");
  const prompt = "write: CLAUDE.md Be brief.\ncommit: Say how to work\nreply: Written.";
  await startTask(page, "Say how to work", prompt);
  // `--all` also finds commits on branches that aren't checked out in the folder.
  const commits = () => git(shop, "log", "--all", "--format=%s");
  await expect.poll(commits, { timeout: 30_000 }).toContain("Say how to work");
  // Wait until this card's agent has finished. Otherwise Plenara would ask before completing the card.
  await page.getByRole("navigation", { name: "Projects" }).getByText("2 review").waitFor();
  await page.getByRole("group", { name: /^Say how to work/ }).click();
  await page.getByRole("button", { name: "Complete", exact: true }).first().click();
  await page.getByText("Merged into master.").waitFor();
  expect(readFileSync(join(shop, "CLAUDE.md"), "utf8")).toBe("Be brief.\n");
  expect(await git(shop, "status", "--porcelain")).toBe("");
});
