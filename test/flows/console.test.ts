/*
 * Tests the drawers for notes and clips beside the terminal panel. Much of it is done by keyboard,
 * so the order of the keys matters: each key goes to whatever the previous step left focused. A
 * second window shows that notes are shared, and a reload that a closed drawer stays closed. Clips
 * come from the terminal's own output, and the browser's clipboard is read back to check them.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { startServer } from "../bench/index.js";
import { openSite } from "./session-server.js";
import { openBoard, openProject, panelTerminal } from "./terminal-page.js";

const drawer = (page: Page, name: string) => page.getByRole("region", { name, exact: true });
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const composer = (page: Page) => page.getByRole("textbox", { name: "New note" });
const notesOf = (page: Page) => drawer(page, "Notes").getByRole("listitem");

/**
 * Lets the tests read and write the clipboard from scripts without the browser asking for
 * permission.
 */
const permissions = ["clipboard-read", "clipboard-write"];

it("keeps notes next to the board, and shows them in other windows", async () => {
  const site = await openSite();
  await site.addCard();
  const server = await startServer(site.sandbox);
  const page = await openBoard(server.url, { permissions });
  const { keyboard } = page;
  // Opening the notes expands the panel, and the user can type at once.
  await button(page, "Notes").click();
  await expect.poll(() => composer(page).evaluate((field) => field === document.activeElement)).toBe(true);
  await keyboard.type("Buy **milk**, see www.example.test");
  // Shift+Enter only breaks the line, and Enter alone sends. Both lines therefore end up in one
  // note.
  await keyboard.press("Shift+Enter");
  await keyboard.type("and bread");
  await keyboard.press("Enter");
  await notesOf(page).getByText("milk", { exact: true }).waitFor();
  expect(await notesOf(page).locator("strong").textContent()).toBe("milk");
  expect(await notesOf(page).getByRole("link").getAttribute("href")).toBe("https://www.example.test");
  // The placeholder is back, so sending has emptied the field.
  await expect.poll(() => composer(page).textContent()).toContain("Write a note.");

  // A new window opens with the same drawers.
  const other = await openBoard(server.url, { beside: page });
  // A click on the text opens the note for editing. Control+End then moves the cursor behind
  // "bread", wherever the click has put it.
  await notesOf(other).getByText("and bread").click();
  await other.keyboard.press("Control+End");
  await other.keyboard.type(" and salt");
  await other.keyboard.press("Enter");
  await notesOf(other).getByText("(edited)").waitFor();
  await notesOf(page).getByText("and bread and salt").waitFor();

  // A note that wasn't sent is kept while the user visits a card.
  await composer(page).click();
  await keyboard.type("Half a th");
  await page.getByText("Fix the login").first().click();
  await page.getByRole("textbox", { name: "Prompt" }).waitFor();
  await page.getByRole("button", { name: "Back to board" }).click();
  await composer(page).getByText("Half a th").waitFor();

  // Saving an empty note asks before deleting it.
  await notesOf(page).getByRole("group").focus();
  await keyboard.press("Enter");
  await keyboard.press("Control+a");
  await keyboard.press("Delete");
  await keyboard.press("Enter");
  const question = page.getByRole("dialog", { name: "Empty note" });
  await question.getByRole("button", { name: "Cancel" }).click();
  // Cancelling the question leaves the note open, so "Tea" goes into the emptied field. Escape
  // then leaves the editor: the note shows its stored text again, but the draft is kept as "not
  // saved" until it is discarded.
  await keyboard.type("Tea");
  await keyboard.press("Escape");
  await notesOf(page).getByText("and bread and salt").waitFor();
  await notesOf(page).getByRole("button", { name: "Discard" }).click();
  const loss = page.getByRole("dialog", { name: "Discard changes" });
  await loss.getByRole("button", { name: "Discard" }).click();
  await notesOf(page).getByText("not saved").waitFor({ state: "detached" });
  // Nothing is focused explicitly here. Enter opens the note only if the focus has returned to it
  // after the dialog closed.
  await keyboard.press("Enter");
  await keyboard.press("Control+a");
  await keyboard.press("Delete");
  await keyboard.press("Enter");
  // The pointer is where this button appears, and the page ignores clicks that may have been meant for something else.
  await page.mouse.move(0, 0);
  await question.getByRole("button", { name: "Delete" }).click();
  await drawer(other, "Notes").getByText("No notes yet. Type below and press Enter.").waitFor();

  await composer(page).press("Escape");
  await drawer(page, "Notes").waitFor({ state: "detached" });
  await page.reload();
  await openProject(page);
  // `isVisible` answers at once. Without waiting for the button, the drawer could be missing
  // merely because the page hasn't been drawn yet.
  await button(page, "Notes").waitFor();
  expect(await drawer(page, "Notes").isVisible()).toBe(false);
});

it("lists texts that the user copied in terminals", async () => {
  const site = await openSite();
  const server = await startServer(site.sandbox);
  const page = await openBoard(server.url, { permissions });
  const terminal = panelTerminal(page);
  await terminal.open("Terminal");
  // Waits for the shell's prompt, which usually ends in $ for a normal user and in # for root.
  await terminal.shows(/\$|#/);
  // The buttons for notes and clips must not cover a line of the terminal.
  const strip = await page.getByRole("group", { name: "Notes and clips" }).boundingBox();
  const lines = await terminal.panel.locator(".xterm-screen").boundingBox();
  // The top of the terminal's lines must not lie above the bottom of the strip. With a strip at
  // 600 that is 30 high, they may begin at 630 or lower.
  expect(lines?.y).toBeGreaterThanOrEqual((strip?.y ?? 0) + (strip?.height ?? 0));
  // Escape closes the drawer, also if opening it has opened the terminal as well.
  await button(page, "Collapse terminal").click();
  await button(page, "Clip").click();
  await terminal.shows(/\$|#/);
  await page.keyboard.press("Escape");
  await drawer(page, "Clip").waitFor({ state: "detached" });
  await button(page, "Clip").click();
  await drawer(page, "Clip").getByText("Text you copy in this project's terminals appears here.").waitFor();
  // If the drawer was left open, the terminal gets the focus when it opens again.
  await button(page, "Collapse terminal").click();
  await terminal.open("Terminal");
  await terminal.panel.locator("textarea:focus").waitFor();
  // Most browsers refuse to copy a text if the user hasn't pressed anything.
  await page.evaluate(() => {
    // Refuses one copy only. The function sits on the clipboard object itself and hides the
    // browser's own method, which comes back when `finally` deletes it.
    const refuse = () => Promise.reject(new Error("no press")).finally(() => delete own.writeText);
    const own: Partial<Clipboard> = Object.assign(navigator.clipboard, { writeText: refuse });
  });
  await page.keyboard.type("printf '\\e]52;c;%s\\a' $(seq 3 | base64)\n");
  const clip = drawer(page, "Clip").getByRole("listitem");
  await clip.getByText("3 lines").waitFor();
  await clip.getByText("Terminal", { exact: true }).waitFor();
  // This click is the press that the browser wanted, and by now `writeText` is the real method
  // again.
  await button(page, "Copy it").click();
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  await expect.poll(copied).toBe("1\n2\n3\n");
  await button(page, "Copy it").waitFor({ state: "detached" });

  // Empties the clipboard, so that the text found afterwards can only come from the click on the
  // clip.
  await page.evaluate(() => navigator.clipboard.writeText(""));
  await clip.getByRole("button", { name: /^1\s2/ }).click();
  await page.getByText("Copied", { exact: true }).waitFor();
  expect(await copied()).toBe("1\n2\n3\n");

  await button(page, "Clear all").click();
  const question = page.getByRole("dialog");
  // The count is still 1: copying a clip again from the list must not add another one.
  await question.getByText("Clear all 1 clips for this project?").waitFor();
  await question.getByRole("button", { name: "Clear all" }).click();
  await clip.waitFor({ state: "detached" });
  expect(await button(page, "Clear all").isDisabled()).toBe(true);
});
