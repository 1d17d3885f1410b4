/*
 * Tests the terminal on a card's own screen, from the keyboard and the mouse down to the bytes
 * that the agent receives. Each test starts an agent with scripted orders, opens the card by its
 * URL and waits for a text in the terminal before it acts. The agent holds its orders back until
 * it is released with "go", so a test decides when output appears. Results are checked on both
 * sides: in the page's text and focus, and in the agent's log, the card's column or the
 * repository.
 */
import { rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import { agentEvent, agentLog, bytesReceived, git, releaseAgent, startServer } from "../bench/index.js";
import { hideTmux, openSite, startsOf } from "./session-server.js";
import { startAgent, typedTo } from "./terminal-agent.js";
import { openBoard, terminalText } from "./terminal-page.js";

/**
 * Waits for the heading, so that the caller's next step meets the card and not the board. The
 * title is the one that cards from startAgent have, so a card with another title would time out
 * here.
 */
async function openCard(url: string, id: string): Promise<Page> {
  const page = await openBoard(url, { viewport: { width: 1300, height: 900 } });
  await page.goto(`${url}/?openCard=site/${id}`);
  await page.getByRole("heading", { name: "Fix the login", level: 2 }).waitFor();
  return page;
}

describe("the terminal on a card's screen", () => {
  it("can be left and entered by keyboard, even in screen reader mode", async () => {
    const site = await openSite();
    const { server, id } = await startAgent(site, "until: never");
    const page = await openCard(server.url, id);
    const view = page.getByRole("region", { name: "Terminal", exact: true });
    const text = terminalText(view);
    await expect.poll(text, { timeout: 30_000 }).toContain("esc to interrupt");
    // Gives "terminal" for whatever has the focus inside the region, and otherwise the text of the
    // focused element, so that one value tells both whether the focus left and where it went.
    const focused = () =>
      view.evaluate((region) => {
        const { activeElement: element } = document;
        return region.contains(element) ? "terminal" : element?.textContent;
      });
    // Needs the focus in the terminal and puts it back there, so it can run once in each mode.
    const leaveAndReturn = async () => {
      expect(await focused()).toBe("terminal");
      await page.keyboard.press("Control+.");
      expect(await focused()).toContain("Notes");
      await page.keyboard.press("Shift+Tab");
      expect(await focused()).toBe("terminal");
    };
    await leaveAndReturn();

    const isOn = () => page.getByRole("button", { name: "Screen reader mode" }).getAttribute("aria-pressed");
    await page.getByRole("button", { name: "Screen reader mode" }).focus();
    await page.keyboard.press("Enter");
    // The button was focused directly, so this Tab brings the focus into the terminal, as
    // leaveAndReturn requires.
    await page.keyboard.press("Tab");
    await leaveAndReturn();
    // Both keys are also shortcuts of the page, but must reach the terminal.
    await page.keyboard.type("c?");
    // Inserts the text without key presses, much as an emoji picker does, so a terminal that
    // listened to keys alone would miss it.
    await page.keyboard.insertText("😀");
    await expect.poll(text).toContain("❯ c?😀");
    await page.keyboard.press("Escape");
    await expect.poll(text).toContain("Interrupted");
    // The text is read out once it stops changing, without the earlier spinner.
    const spoken = () => view.getByRole("log").textContent();
    await expect.poll(spoken).toContain("Interrupted");
    expect(await spoken()).not.toContain("esc to interrupt");
    // These are all the bytes since the prompt: the typed text and one Escape. Control+. and the
    // Tab presses that moved the focus must have left none.
    expect(typedTo(site)).toBe("c?😀\x1b");
    expect(await page.getByRole("heading", { name: "Fix the login", level: 2 }).isVisible()).toBe(true);
    // An open dialog would mean that "c" or "?" had also worked as a shortcut of the page.
    expect(await page.getByRole("dialog").count()).toBe(0);

    // The text is also read out if the agent was at work when its terminal was opened. Two presses of Escape empty the
    // input box.
    for (const key of ["Escape", "Escape"]) await page.keyboard.press(key);
    await expect.poll(text).not.toContain("❯ c");
    await page.keyboard.type("until: go");
    await page.keyboard.press("Enter");
    await expect.poll(text).toContain("esc to interrupt");
    // Loads the card afresh while the agent is busy. The screen reader mode must survive this, as
    // the next line checks.
    await page.goto(`${server.url}/?openCard=site/${id}`);
    await expect.poll(isOn).toBe("true");
    await expect.poll(text).toContain("esc to interrupt");
    // Keeps the agent at work for a while after the terminal has opened, so that "Done." comes as
    // later output and not with the first screen.
    await page.waitForTimeout(1_500);
    releaseAgent(site.sandbox.agentDir, "go");
    await expect.poll(spoken).toContain("Done.");
  });

  it("still shows a short answer after the terminal became narrower", async () => {
    const site = await openSite();
    // The repeated words make one line of 112 characters. The printed number follows them, hence
    // the wait for "answer 1".
    const { server, id } = await startAgent(site, `print: 1 ${"a long answer ".repeat(8)}\nuntil: never`);
    const page = await openCard(server.url, id);
    const view = page.getByRole("region", { name: "Terminal", exact: true });
    const text = terminalText(view);
    await expect.poll(text, { timeout: 30_000 }).toContain("esc to interrupt");
    releaseAgent(site.sandbox.agentDir, "go");
    await expect.poll(text).toContain("answer 1");
    // Counts the size changes that the agent has noticed. Waiting for a higher count after each
    // click makes sure that the narrower size has reached the agent before the terminal is widened
    // again.
    const resizes = () => agentLog(site.sandbox.agentDir).filter(({ event }) => event === "resize").length;
    for (const name of ["Show Changes", "Hide Changes"]) {
      const before = resizes();
      await page.getByRole("button", { name }).click();
      await expect.poll(resizes).toBeGreaterThan(before);
    }

    // The agent has redrawn its screen. Above it is the earlier one, which tmux had moved to its history.
    const both = /Welcome.*Welcome/s;
    await view.locator(".xterm-screen").hover();
    await page.mouse.wheel(0, -300);
    // Two greetings in one view mean that the old screen and the redrawn one are visible together.
    await expect.poll(text).toMatch(both);
    await page.waitForTimeout(300);
    // Checked again after a pause, because the view must stay where the user scrolled it and not
    // jump back to the end.
    expect(await text()).toMatch(both);
    await page.mouse.wheel(0, 100);
    await expect.poll(text).not.toMatch(both);
    await view.locator("textarea").press("Shift+PageUp");
    await expect.poll(text).toMatch(both);
    await view.locator("textarea").press("Shift+PageDown");
    await expect.poll(text).not.toMatch(both);
  });

  it("is shown next to the changes that will be merged, and keeps a busy agent until the user confirms", async () => {
    const site = await openSite();
    const { server, id } = await startAgent(site, "until: never");
    const page = await openCard(server.url, id);
    const text = terminalText(page.getByRole("region", { name: "Terminal", exact: true }));
    await expect.poll(text, { timeout: 30_000 }).toContain("esc to interrupt");
    // Writes into the card's worktree directly, as an agent's edit would, and leaves the change
    // uncommitted.
    await writeFile(join(site.sandbox.worktreeDir, id, "README.md"), "Half of it\n");
    await page.getByRole("button", { name: "Show Changes" }).click();
    const changes = page.getByRole("region", { name: "This card" });
    await changes.getByText("1 file changed").waitFor();
    await changes.getByText("+Half of it").waitFor();

    const complete = page.getByRole("button", { name: "Complete", exact: true });
    const question = page.getByRole("dialog", { name: "Complete the card now" });
    await complete.click();
    await question.getByRole("button", { name: "Cancel" }).click();
    // Next to the changes, there is no room for the rest of the line.
    expect(await text()).toContain("Pondering…");
    // Cancelling must leave the card where it was, with its agent still at work.
    expect(await site.card(id)).toMatchObject({ columnId: "in-progress" });
    await complete.click();
    await question.getByRole("button", { name: "Complete now" }).click();
    await page.getByText("Pushed 'main' to origin.").waitFor();
    // The test itself commits nothing, so finding the text on main shows that completing the card
    // committed and merged it.
    expect(await git(site.repo, "show", "main:README.md")).toBe("Half of it");
  });

  it("says that the agent isn't running when the user types, but not while it is resumed", async () => {
    const site = await openSite();
    const { server, id, api } = await startAgent(site, "until: never");
    const page = await openCard(server.url, id);
    const terminal = page.getByRole("region", { name: "Terminal", exact: true });
    await expect.poll(terminalText(terminal)).toContain("for shortcuts");
    await api.session.stop.mutate({ slug: "site", taskId: id });
    const ended = terminal.getByText("Not running. What you type doesn't arrive.");
    // The notice answers typing, so each poll types another letter until the page has learned that
    // the session was stopped.
    const type = async () => {
      await terminal.click();
      await page.keyboard.type("a");
      return ended.isVisible();
    };
    await expect.poll(type, { timeout: 15_000 }).toBe(true);
    await page.getByRole("button", { name: "Resume", exact: true }).click();
    // Checked right after the click, when the agent may not be up yet: the notice must already be
    // gone.
    expect(await ended.isVisible()).toBe(false);
    await terminal.click();
    await page.keyboard.type("hello");
    // Looks at the agent's input and not at the screen, so text typed during the start must really
    // arrive.
    await expect.poll(() => bytesReceived(site.sandbox.agentDir).toString()).toContain("hello");
    expect(await ended.isVisible()).toBe(false);
  });

  it("shows that no agent works on the card any more, and can resume it", async () => {
    const site = await openSite();
    hideTmux(site.sandbox);
    const { server, id, api } = await startAgent(site, "until: never");
    await api.session.stop.mutate({ slug: "site", taskId: id });
    await server.kill();
    // Deletes the saved terminal output while no server runs, so that the next one has no earlier
    // text to show for this card.
    rmSync(join(site.sandbox.dataDir, "buffers"), { recursive: true, force: true });
    const next = await startServer(site.sandbox);
    const page = await openCard(next.url, id);
    await page.getByRole("heading", { name: "Session ended" }).waitFor();
    await page.getByRole("button", { name: "Resume Session" }).click();
    const text = terminalText(page.getByRole("region", { name: "Terminal", exact: true }));
    await expect.poll(text, { timeout: 30_000 }).toContain("for shortcuts");
    // One start is the original and the other the resumed one. The resumed agent is then told to
    // continue, rather than given its first prompt again.
    expect(startsOf(site.sandbox)).toHaveLength(2);
    await agentEvent(site.sandbox.agentDir, "prompt", ({ text }) => text === "Continue with the task.");
    await page.keyboard.type("hello");
    await expect.poll(text).toContain("❯ hello");
  });
});
