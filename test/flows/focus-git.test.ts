import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { mutate } from "../../server/lib/loopback-rpc.js";
import { git, makeRepo, openPlace, type Place, startServer } from "../bench/index.js";
import { openFocusPage } from "./focus-page.js";

/** A session in a folder of its own, on the page. */
async function openSession(place: Place, folder: string): Promise<Page> {
  const server = await startServer(place);
  const { id: sessionId } = await mutate<{ id: string }>(server.url, "focus.create", {});
  const patch = { name: "Checkout", workingProjectDir: folder };
  await mutate(server.url, "focus.updateSetup", { sessionId, patch });
  await mutate(server.url, "focus.save", { sessionId });
  const page = await openFocusPage(server.url);
  await page.getByText("Checkout").first().click();
  return page;
}

it("commits past a slow hook while another panel is open, pushes and switches the branch", async () => {
  const place = openPlace();
  const repo = await makeRepo({
    place,
    origin: true,
    files: { "a.txt": "a\n", "b.txt": "b\n" },
    run: ["branch draft"],
  });
  const mark = join(place.home, "go");
  const hook = `#!/bin/sh\nuntil [ -e "${mark}" ]; do sleep 0.05; done\n`;
  writeFileSync(join(repo, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
  for (const name of ["a.txt", "b.txt"]) writeFileSync(join(repo, name), "changed\n");
  const page = await openSession(place, repo);
  const open = (panel: string) => page.getByRole("button", { name: panel, exact: true }).click();
  const message = page.getByLabel("Commit message");

  await open("Changes");
  const stage = page.getByRole("group", { name: "a.txt" }).getByRole("button", { name: "Stage" });
  // The folder brings a program, which the user allows first.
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
  await page.getByRole("menuitem", { name: "Switch to draft" }).click();
  await page.getByTitle("Branches").getByText("draft").waitFor();
  expect(await git(repo, "branch", "--show-current")).toBe("draft");
});

it("renames a file in the tree by keyboard, and its unsaved text goes along", async () => {
  const place = openPlace();
  const repo = await makeRepo({ place, files: { "src/a.txt": "one\n" } });
  const page = await openSession(place, repo);
  const row = (path: string) => page.getByRole("button", { name: path, exact: true });
  const editor = page.getByRole("textbox", { name: "Code editor" });

  await row("src").focus();
  await page.keyboard.press("ArrowRight");
  await row("src/a.txt").waitFor();
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  await editor.pressSequentially("typed ");

  await row("src/a.txt").focus();
  await page.keyboard.press("Shift+F10");
  await page.getByRole("menuitem", { name: "Rename" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").getByRole("textbox").fill("b.txt");
  await page.keyboard.press("Enter");
  await row("src/b.txt").and(page.locator(":focus")).waitFor();

  await editor.press("Control+s");
  await expect.poll(() => readFileSync(join(repo, "src/b.txt"), "utf8")).toBe("typed one\n");
  expect(await git(repo, "status", "--porcelain")).toBe(" D src/a.txt\n?? src/b.txt");
});
