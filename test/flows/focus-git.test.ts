/*
 * Tests the git features of the Focus page in a browser, and compares what the page shows with
 * what git itself reports for the repository. `openSession` starts the server and shows a prepared
 * folder, so the tests set up commits, hooks and changed files before they call it. Some steps use
 * the keyboard alone or switch panels in the middle of an action, because focus and typed text
 * must survive that. Marker files in the sandbox tell when a hook may end or that a program has
 * started.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { mutate } from "../../server/lib/loopback-rpc.js";
import { git, makeRepo, openSandbox, type Sandbox, startServer } from "../bench/index.js";
import { openFocusPage } from "./focus-page.js";

/** Starts the server, and opens a session for the folder on the page. */
async function openSession(sandbox: Sandbox, folder: string): Promise<Page> {
  const server = await startServer(sandbox);
  const { id: sessionId } = await mutate<{ id: string }>(server.url, "focus.create", {});
  const patch = { name: "Checkout", workingProjectDir: folder };
  await mutate(server.url, "focus.updateSetup", { sessionId, patch });
  await mutate(server.url, "focus.save", { sessionId });
  const page = await openFocusPage(server.url);
  await page.getByText("Checkout").first().click();
  return page;
}

it("commits despite a slow hook while another panel is open, pushes and switches the branch", async () => {
  const sandbox = openSandbox();
  const repo = await makeRepo({
    sandbox,
    origin: true,
    files: { "a.txt": "a\n", "b.txt": "b\n" },
    run: ["branch draft"],
  });
  const mark = join(sandbox.home, "go");
  // The commit can't end before the test creates this file, so the test itself decides how long
  // "Committing…" lasts.
  const hook = `#!/bin/sh\nuntil [ -e "${mark}" ]; do sleep 0.05; done\n`;
  writeFileSync(join(repo, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
  for (const name of ["a.txt", "b.txt"]) writeFileSync(join(repo, name), "changed\n");
  const page = await openSession(sandbox, repo);
  const open = (panel: string) => page.getByRole("button", { name: panel, exact: true }).click();
  const message = page.getByLabel("Commit message");

  await open("Changes");
  const commit = page.getByRole("button", { name: "Commit", exact: true });
  expect(await commit.getAttribute("title")).toBe("Stage changes first");
  const stage = page.getByRole("group", { name: "a.txt" }).getByRole("button", { name: "Stage" });
  // The repository has a hook, so the user must allow the folder first.
  await stage.click();
  await open("Allow");
  await stage.click();
  await page.getByRole("button", { name: "Commit 1" }).waitFor();
  await message.fill("Change the first");
  await open("Files");
  await page.reload();
  await open("Changes");
  await message.press("Control+Enter");
  await page.getByRole("button", { name: "Committing…" }).waitFor();
  await open("Files");
  // The hook is released after the panel has changed, so the commit ends while "Changes" is
  // closed. The message typed before the reload must still be the one that is committed.
  writeFileSync(mark, "");
  await page.getByText("Committed", { exact: true }).waitFor();
  expect(await git(repo, "log", "-1", "--format=%s", "--name-only")).toBe("Change the first\n\na.txt");

  await open("Changes");
  expect(await message.inputValue()).toBe("");
  await page.getByTitle("1 to push, 0 to pull").waitFor();
  await open("Push");
  await page.getByTitle("1 to push, 0 to pull").waitFor({ state: "detached" });
  expect(await git(repo, "rev-parse", "origin/main")).toBe(await git(repo, "rev-parse", "HEAD"));

  await page.getByTitle("Branches").click();
  // `b.txt` is still changed here. git carries the change along, because the file is the same in
  // the last commits of both branches.
  await page.getByRole("menuitem", { name: "Switch to draft" }).click();
  await page.getByTitle("Branches").getByText("draft").waitFor();
  expect(await git(repo, "branch", "--show-current")).toBe("draft");
});

it("stages one file after the other with Enter alone, starting at the second one", async () => {
  const sandbox = openSandbox();
  const names = ["a.txt", "b.txt", "c.txt", "d.txt", "e.txt"];
  const repo = await makeRepo({ sandbox, files: Object.fromEntries(names.map((name) => [name, "old\n"])) });
  for (const name of names) writeFileSync(join(repo, name), "changed\n");
  const page = await openSession(sandbox, repo);
  await page.getByRole("button", { name: "Changes", exact: true }).click();
  const staged = async () => (await git(repo, "diff", "--cached", "--name-only")).split("\n").filter(Boolean);
  // The test sets the focus this once. After each Enter the page must move it to the next "Stage"
  // button, and after the last file back to the one left at the top.
  await page.getByRole("group", { name: "b.txt" }).getByRole("button", { name: "Stage" }).focus();
  for (const expected of ["b.txt", "c.txt", "d.txt", "e.txt", "a.txt"]) {
    const before = await staged();
    await page
      .locator(":focus")
      .and(page.getByRole("button", { name: "Stage", exact: true }))
      .press("Enter");
    // git lists paths in order, so the expected name is sorted in: after b, c, d and e, staging
    // `a.txt` gives a to e.
    await expect.poll(staged).toEqual([...before, expected].toSorted());
    // The next Enter must wait for the page as well, as git may know of the staged file before the
    // list is redrawn.
    await page
      .getByRole("group", { name: "Changed files" })
      .getByText(`Staged (${before.length + 1})`)
      .waitFor();
  }
  expect(await page.getByRole("tab", { selected: true }).count()).toBe(0);
});

it("renames a file in the tree by keyboard, and keeps its unsaved text", async () => {
  const sandbox = openSandbox();
  const repo = await makeRepo({ sandbox, files: { "src/a.txt": "one\n" } });
  const page = await openSession(sandbox, repo);
  const row = (path: string) => page.getByRole("button", { name: path, exact: true });
  const editor = page.getByRole("textbox", { name: "Code editor" });

  await row("src").focus();
  // The first ArrowRight opens the folder, and the second moves to the file in it.
  await page.keyboard.press("ArrowRight");
  await row("src/a.txt").waitFor();
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  await editor.pressSequentially("typed ");

  await row("src/a.txt").focus();
  await page.keyboard.press("Shift+F10");
  await page.getByRole("menuitem", { name: "Rename" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").getByRole("textbox").and(page.locator(":focus")).waitFor();
  // Typing replaces only the name, not the file's extension.
  await page.keyboard.type("b");
  await page.keyboard.press("Enter");
  await row("src/b.txt").and(page.locator(":focus")).waitFor();

  // Saving must write to the new path, with "typed " before "one". This shows that the unsaved
  // text has moved along with the file.
  await editor.press("Control+s");
  await expect.poll(() => readFileSync(join(repo, "src/b.txt"), "utf8")).toBe("typed one\n");
  // The rename isn't staged, so git reports the old path as deleted and the new one as untracked.
  expect(await git(repo, "status", "--porcelain")).toBe(" D src/a.txt\n?? src/b.txt");
});

it("offers the shell if a colleague has pushed first, and asks before ending a program in the shell", async () => {
  const sandbox = openSandbox();
  const repo = await makeRepo({ sandbox, origin: true });
  const other = await makeRepo({ sandbox });
  const origin = await git(repo, "remote", "get-url", "origin");
  await git(other, "fetch", "-q", origin, "main");
  // Puts the second repository onto the first one's commit. "Theirs" and "Mine" then have the same
  // parent, and neither contains the other.
  await git(other, "reset", "-q", "--hard", "FETCH_HEAD");
  await git(other, "commit", "-q", "--allow-empty", "-m", "Theirs");
  await git(other, "push", "-q", origin, "HEAD:main");
  await git(repo, "commit", "-q", "--allow-empty", "-m", "Mine");
  const page = await openSession(sandbox, repo);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const shell = page.locator("[data-terminal-id*=shell] textarea:focus");
  const type = async (text: string) => {
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
  };
  await press("Spawn Claude");
  await press("Changes");
  await press("Push");
  const notice = page.getByText("You and others have both committed to main.");
  await notice.waitFor();
  await press("Open the Shell");
  await shell.waitFor();
  // Takes the command between the backticks of the notice, to type it as the user would. If there
  // is none, nothing is merged and the next wait fails.
  const command = /`(.+)`/.exec(await notice.innerText())?.[1] ?? "";
  await type(command);
  // `%P` prints the parents of the commit with spaces between them, so a space means a merge.
  await expect.poll(() => git(repo, "log", "-1", "--format=%P")).toContain(" ");
  await press("Push");
  await notice.waitFor({ state: "detached" });
  expect(await git(origin, "rev-parse", "main")).toBe(await git(repo, "rev-parse", "HEAD"));

  await press("Shell");
  await shell.waitFor();
  const mark = join(sandbox.home, "runs");
  await type(`sh -c 'touch ${mark}; exec sleep 600'`);
  // The file exists once `sh` runs, so the session isn't ended before there is a program to ask
  // about.
  await expect.poll(() => existsSync(mark)).toBe(true);
  await press("End session");
  const question = page.getByRole("dialog", { name: "End session" });
  await question.getByText("A program still runs in the Shell. End it?").waitFor();
  await question.getByRole("button", { name: "End session" }).click();
  await page.getByText("not running", { exact: true }).waitFor();
});
