/*
 * Checks the dialogs that lie over the frame: the offer of a newer agent program, the guide
 * through its installation, and the question whether a folder may run its programs. The first
 * three tests use faked answers, whose functions read variables of the test at each request, so
 * changing a variable is how the "server" changes while the page polls. The last two run a real
 * server on a sandbox and change Git hooks on disk instead. In both kinds, the page has to notice
 * the change without a reload.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { mutate } from "../../server/lib/loopback-rpc.js";
import { expectPageError, makeRepo, openPage, openSandbox, runProgram, startServer } from "../bench/index.js";
import { openServedCard, servedCard } from "./card-page.js";
import { serveFrame } from "./frame-page.js";

/**
 * A string must match the whole name, so "Allow" doesn't match a longer label. Playwright ignores
 * `exact` for a regular expression, which may therefore match a part of the name.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });

/**
 * The latest version comes back in the label of the dismissing button and in the input of the
 * dismissal, so "2.2.0" has to change in all of these places together.
 */
const newerAgent = {
  installedVersion: "2.1.0",
  latestVersion: "2.2.0",
  installMethod: "npm",
  updateAvailable: true,
  isDismissed: false,
  autoCheckEnabled: true,
};

it("offers a newer agent program in a dialog that keeps the focus", async () => {
  // A copy, because the dismissal below changes it, and the next test needs `newerAgent`
  // undismissed.
  const status = { ...newerAgent };
  const { url, calls, procedures } = await serveFrame({ "claudeUpdate.status": () => status });
  procedures.set("claudeUpdate.dismissVersion", () => {
    status.isDismissed = true;
    return {};
  });
  const page = await openPage(url);
  const banner = button(page, /Update Claude Code/);
  const question = page.getByRole("dialog", { name: "Claude Code update available" });

  await banner.click();
  // Neither Escape may close the dialog: the `evaluate` below waits for it and would time out. The
  // Tabs try to move the focus out of it.
  for (const key of ["Escape", "Tab", "Tab", "Tab", "Tab", "Tab", "Escape"]) await page.keyboard.press(key);
  expect(await question.evaluate((dialog) => dialog.contains(document.activeElement))).toBe(true);
  // A point near the corner of the window lies outside the dialog, and a click there does close
  // it.
  await page.mouse.click(5, 5);
  await question.waitFor({ state: "detached" });
  await banner.press("Enter");
  await button(page, "Don't ask again for v2.2.0").click();
  await banner.waitFor({ state: "detached" });
  expect(calls).toContainEqual({ procedure: "claudeUpdate.dismissVersion", input: { version: "2.2.0" } });
});

it("offers the newer agent program before a start, but starts at once if an update has removed the dialog's file", async () => {
  const { site, page } = await openServedCard({
    "claudeUpdate.status": () => newerAgent,
    "session.start": () => ({}),
  });
  // Counts afresh at each call, because `site.calls` grows while the page works.
  const starts = () => site.calls.filter(({ procedure }) => procedure === "session.start").length;
  await button(page, /Update Claude Code/).waitFor();
  await button(page, "Start Task").click();
  const question = page.getByRole("dialog", { name: "Claude Code update available" });
  await question.getByRole("button", { name: "Close" }).click();
  await question.waitFor({ state: "detached" });
  // Closing the offer cancels the start too, so the one start expected at the end must come from
  // the second attempt.
  expect(starts()).toBe(0);

  // A full load discards the dialog's module, which the first half of the test has loaded. Without
  // it, the page could show the dialog again and wouldn't request the file that is refused below.
  await page.goto(`${site.url}/?openCard=site/${servedCard.id}`);
  expectPageError(page, "404");
  await page.route("**/assets/claude-update-dialog.*", (route) => route.fulfill({ status: 404 }));
  await button(page, /Update Claude Code/).waitFor();
  await button(page, "Start Task").click();
  await expect.poll(starts).toBe(1);
});

it("guides the user through installing the agent program and signing in", async () => {
  const status = { installed: false, loggedIn: false };
  let isAlive = false;
  const { url, calls } = await serveFrame({
    "claudeSetup.status": () => ({ ...status }),
    "claudeSetup.alive": () => ({ alive: isAlive }),
    "claudeSetup.start": () => {
      isAlive = true;
      return { terminalId: "__claude_setup__" };
    },
    "claudeSetup.stop": () => ({ ok: true }),
  });
  // This test doesn't serve the terminal in the dialog.
  const page = await openPage(url, { expectErrors: ["terminal"] });
  await button(page, "Install Claude Code").click();
  await expect.poll(() => button(page, "Install Claude Code").isDisabled()).toBe(true);
  // The installer exits by itself.
  status.installed = true;
  // No `await` separates this from the line above, so no request is answered between the two
  // changes.
  isAlive = false;
  // The page learns of the installation by polling, hence the long timeout. The click starts the
  // second step, which sets `isAlive` again.
  await button(page, "Sign in to Claude").click({ timeout: 30_000 });
  await expect.poll(() => button(page, "Sign in to Claude").isDisabled()).toBe(true);
  status.loggedIn = true;
  await page.getByRole("dialog").waitFor({ state: "detached", timeout: 30_000 });
  const steps = () =>
    calls
      .filter(({ procedure }) => /claudeSetup\.(start|stop)/.test(procedure))
      .map(({ procedure, input }) => input ?? procedure);
  // The installer had ended, so no stop follows it. The sign-in is still alive when the user is
  // logged in, so the page stops it. A call without input appears by its name, which is why the
  // last entry is a string.
  await expect.poll(steps).toEqual([{ step: "install" }, { step: "login" }, "claudeSetup.stop"]);
});

it("allows exactly the programs that the user has seen, and lets the user undo that", async () => {
  const sandbox = openSandbox();
  const repo = await makeRepo({ sandbox });
  // Git runs a hook only if it is executable, hence the mode. The script has four lines: the
  // dialog shows "npm test", the first that isn't a comment, and counts the other three as "+3
  // more lines".
  const addHook = (name: string) =>
    writeFile(join(repo, ".git/hooks", name), "#!/bin/sh\n# Quick\nnpm test\nnpm run lint\n", {
      mode: 0o755,
    });
  await mkdir(join(repo, ".git/hooks"), { recursive: true });
  await addHook("pre-commit");
  await runProgram(sandbox, ["add", repo, "-n", "Shop"]);
  const { url } = await startServer(sandbox);
  const page = await openPage(url);
  await button(page, "Shop").click();
  await button(page, "Review").click();
  const question = page.getByRole("dialog", { name: /^Allow .+ to run its programs\?$/ });
  await question.getByText("npm test +3 more lines").waitFor();

  // The open dialog now lists one hook while the folder has two. The first "Allow" must therefore
  // be refused and bring the new list, and the second one accepts what is then on screen.
  await addHook("pre-push");
  await button(page, "Allow").click();
  await page.getByText("The folder's settings changed while this was open. Review the new list.").waitFor();
  await question.getByText("pre-push", { exact: true }).waitFor();
  await button(page, "Allow").click();
  await question.waitFor({ state: "detached" });
  await button(page, "Review").waitFor({ state: "detached" });

  await page.keyboard.press("Control+Shift+S");
  await button(page, "This machine").click();
  // Both hooks count: pre-commit and pre-push.
  await page.getByText(/^2 programs, /).waitFor();
  await button(page, /^Remove /).press("Enter");
  await page.getByRole("dialog", { name: "Remove folder" }).getByRole("button", { name: "Remove" }).click();
  await page.getByText("No folders allowed yet.").waitFor();
  await page.keyboard.press("Escape");
  // The folder has to be asked about again, which shows that the removal took effect on the open
  // page.
  await button(page, "Review").waitFor();

  // What was refused because of the folder continues once it is allowed.
  const card = { title: "Tidy up", prompt: "Tidy up.", columnId: "backlog", isolation: "worktree" };
  await mutate(url, "board.createCard", { slug: "shop", ...card });
  await button(page, "Start all backlog tasks").click();
  // The start isn't pressed a second time, so the message below proves that the page repeated the
  // refused request itself.
  await button(page, "Allow").click();
  await page.getByText("Started 1 backlog task.").waitFor();
});

it("completes a card as soon as the user has allowed its folder", async () => {
  const sandbox = openSandbox();
  const repo = await makeRepo({ sandbox });
  await runProgram(sandbox, ["add", repo, "-n", "Shop"]);
  const { url } = await startServer(sandbox);
  const fields = { title: "Tidy up", prompt: "append: README.md more", columnId: "backlog" };
  const card = { slug: "shop", isolation: "worktree", ...fields };
  const { id: cardId } = await mutate<{ id: string }>(url, "board.createCard", card);
  await mutate(url, "session.start", { slug: "shop", cardId });
  // In a low window, things overlap sooner. Playwright clicks a button only where it would receive
  // the click, so anything that covers "Allow" makes the test fail.
  const page = await openPage(url, { viewport: { width: 1024, height: 560 } });
  await page.getByText("Shop", { exact: true }).first().click();
  await page.locator(`[data-card="${cardId}"]`).click();
  await page.getByText("Awaiting review").waitFor();
  // The hook is added after the task has run, so the question comes up at the completion and not
  // at the start.
  await mkdir(join(repo, ".git/hooks"), { recursive: true });
  await writeFile(join(repo, ".git/hooks/pre-commit"), "#!/bin/sh\n", { mode: 0o755 });
  await button(page, "Complete").click();
  // The progress of the completion must not cover the question.
  await button(page, "Allow").click();
  await page.getByText("Merged into main.").waitFor();
});
