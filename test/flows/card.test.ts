/*
 * Drives the card page in a browser against a running server, and checks the result both on the
 * page and in the stored card. Each test gets its own site, server and page from openCard. The
 * page acts as the user, while calls through the API stand for the agent or a second window. Where
 * an agent runs, the prompt is its script, so the test decides what it writes, asks and waits for.
 * Saving happens in the background, so stored values are polled and not read once.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { agentEvent, apiOf, type PageOptions, releaseAgent, startServer } from "../bench/index.js";
import { openSite, startsOf } from "./session-server.js";
import { openBoard, openProject } from "./terminal-page.js";

/** Opens the board of a project with two cards, and then the first card. */
async function openCard(options: PageOptions = {}) {
  const site = await openSite();
  const id = await site.addCard();
  const otherId = await site.addCard({ title: "Write the manual" });
  const server = await startServer(site.sandbox);
  const api = apiOf(server);
  // The options come last, so a test can replace the default viewport as well as add settings such
  // as expected errors.
  const page = await openBoard(server.url, { viewport: { width: 1300, height: 900 }, ...options });
  await page.getByText("Fix the login").first().click();
  // The prompt field exists once the card is open, so tests can type without waiting again.
  await promptField(page).waitFor();
  return { site, id, otherId, server, api, page };
}

const title = (page: Page, name: string) => page.getByRole("heading", { name, exact: true, level: 2 });
const promptField = (page: Page) => page.getByRole("textbox", { name: "Prompt" });
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function terminalShows(page: Page, wanted: string | RegExp): Promise<void> {
  const rows = page.getByRole("region", { name: "Terminal", exact: true }).locator(".xterm-rows");
  // A string is matched as a regular expression too, so the dot in "Fixed." stands for any
  // character. Non-breaking spaces become plain ones first, or a text of several words might not
  // match.
  await expect
    .poll(async () => ((await rows.textContent()) ?? "").replaceAll("\u00a0", " "), { timeout: 30_000 })
    .toEqual(expect.stringMatching(wanted));
}

it("runs a card from its prompt to a refused completion, and reports that while the user is on the next card", async () => {
  const { site, api, id, page } = await openCard();
  // Nothing releases "never" in this test, so the turn goes on until Escape interrupts it.
  const prompt = "write: new.txt words\nask: Which one? | Red | Blue\nuntil: never";
  await promptField(page).fill(prompt);
  await button(page, "Start Task").click();
  await terminalShows(page, "to navigate");
  expect((await agentEvent(site.sandbox.agentDir, "turn")).prompt).toContain(prompt);

  // Picks the second choice of the script's question, which is Blue.
  await page.keyboard.press("2");
  await terminalShows(page, "The user chose: Blue");
  await page.keyboard.press("Escape");
  await terminalShows(page, "Interrupted");
  expect(await title(page, "Fix the login").isVisible()).toBe(true);

  await page.getByRole("button", { name: /^Notes \(/ }).click();
  const notes = page.getByRole("textbox", { name: "Notes", exact: true });
  await notes.pressSequentially("Mine");
  await api.board.agentAddNote.mutate({ slug: "site", cardId: id, text: "The agent's" });
  await expect.poll(() => notes.inputValue(), { timeout: 30_000 }).toContain("The agent's");
  // The caret must still be behind "Mine" after the agent's note has arrived. Typing " too" then
  // gives "Mine too" above the note; a caret moved to the end would put it below.
  await page.keyboard.type(" too");
  await expect.poll(async () => (await site.card(id))?.notes).toMatch(/^Mine too\n\n(.|\n)*The agent's/);

  await button(page, "Pause").click();
  await button(page, "Resume").click();
  // Pause comes back when the card runs again, so the two starts counted next are those of Start
  // Task and Resume.
  await button(page, "Pause").waitFor();
  expect(startsOf(site.sandbox)).toHaveLength(2);
  // If the agent were still working, the page would ask before completing the card.
  const isAtWork = async () =>
    (await site.record(id))?.turn === "open" ||
    (await api.session.isWorking.query({ slug: "site", taskId: id }));
  await expect.poll(isAtWork).toBeFalsy();

  await button(page, "Complete").click();
  // Leaves for the other card while the completion is still under way, so its refusal has to be
  // reported on a page that shows a different card.
  await page.getByRole("navigation", { name: "Tasks" }).getByText("Backlog").click();
  await page.getByRole("navigation", { name: "Tasks" }).getByText("Write the manual").click();
  await title(page, "Write the manual").waitFor();
  await page.getByText(/The card was not completed\..*new\.txt/).waitFor();
  expect(await title(page, "Write the manual").isVisible()).toBe(true);
});

it("explains what can't be uploaded or saved, and saves the prompt once that is possible", async () => {
  const { site, id, page } = await openCard({ expectErrors: ["500 (Internal Server Error)"] });
  // The drop is built inside the page, because DataTransfer and File objects have to belong to the
  // browser.
  await promptField(page).evaluate((field) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["rm"], "clean.sh"));
    field.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
  });
  await page.getByText("Upload failed: Drop a file to attach").waitFor();

  const board = join(site.sandbox.dataDir, "projects/site/board.json");
  const stored = readFileSync(board, "utf8");
  // A lone brace is not valid JSON, so the server can't read the board and refuses to save over
  // it. The old content is kept in a variable and put back before the retry.
  writeFileSync(board, "{");
  const prompt = promptField(page);
  await prompt.fill("Precious");
  await page.getByText(/refusing to overwrite it/).waitFor();
  await button(page, "← Back to board").click();
  await page.getByText(/The prompt of "Fix the login" could not be saved/).waitFor();
  writeFileSync(board, stored);
  // Leaving the card makes the page try again by itself, which can be faster than this click.
  await button(page, "Try again")
    .click({ timeout: 5_000 })
    .catch(() => {});
  await expect.poll(async () => (await site.card(id))?.prompt).toBe("Precious");
});

it("stores the last of several quick choices, and the prompt of a page that closes", async () => {
  const { site, id, page } = await openCard();
  const isOn = () => page.getByLabel("Move to Review when idle").isChecked();
  // With the click after the loop, the review option is toggled three times and auto-commit once.
  // Review goes from on to off, on and off again, so a save that arrives out of order would leave
  // the wrong value.
  for (const name of ["Move to Review when idle", "Auto-commit progress", "Move to Review when idle"]) {
    await page.getByLabel(name).click();
  }
  await page.getByLabel("Move to Review when idle").click();
  await expect.poll(async () => site.card(id)).toMatchObject({ autoReview: false, autoCommit: true });
  expect(await isOn()).toBe(false);
  // Far more than a browser still sends after its page is closed.
  const prompt = "Last words. ".repeat(50_000);
  // The text is set in one step with a single input event, and the page is left right after it.
  // The callback runs in the browser and can't see the test's variables, so the prompt is passed
  // as an argument.
  await promptField(page).evaluate((field: HTMLTextAreaElement, text) => {
    field.value = text;
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  }, prompt);
  await page.goto("about:blank");
  await expect.poll(async () => (await site.card(id))?.prompt, { timeout: 30_000 }).toBe(prompt);
});

it("keeps the focus on the card when its agent moves it, and not in the terminal below", async () => {
  const { site, api, id, page } = await openCard();
  const isFocused = (card: Locator) => card.evaluate((element) => element === document.activeElement);
  const cardIn = (column: string) =>
    page.getByRole("region", { name: column, exact: true }).getByRole("group", { name: /^Fix the login/ });
  await promptField(page).fill("reply: Fixed.\nuntil: go");
  await button(page, "Start Task").click();
  await terminalShows(page, "Fixed.");
  await page.getByRole("button", { name: /Back to board/ }).click();
  await terminalShows(page, "Fixed.");
  // The shortcut opens the dialog only if the key reaches the board, so this also shows that the
  // terminal doesn't have the focus.
  await page.keyboard.press("c");
  await page.getByRole("dialog", { name: "New Task" }).waitFor();
  // Ends the agent's turn while the dialog is open, so the card changes column behind it. Closing
  // the dialog must then focus the card in Review, not its former place in the list.
  releaseAgent(site.sandbox.agentDir, "go");
  await cardIn("Review").waitFor();
  await page.keyboard.press("Escape");
  await expect.poll(() => isFocused(cardIn("Review"))).toBe(true);
  // This time the card itself has the focus while it moves, and must keep it in the new column.
  await api.board.moveCard.mutate({ slug: "site", cardId: id, toColumnId: "backlog" });
  await cardIn("Backlog").waitFor();
  await expect.poll(() => isFocused(cardIn("Backlog"))).toBe(true);
});

it("merges the prompts of two windows, or shows both if it can't, even after a reload", async () => {
  const { site, api, id, page } = await openCard();
  const prompt = async () => (await site.card(id))?.prompt;
  /** Makes the text of this page reach the server after the text of another window. */
  const typeBoth = async (mine: string, theirs: string) => {
    // The promise runs its callback at once, so the real function has replaced this empty one
    // before release is called.
    let release = () => {};
    const held = new Promise<void>((done) => {
      release = done;
    });
    // Holds only the saves sent by this page; the other window's update goes through the API and
    // is stored first. After the release, later saves pass without delay.
    await page.route(/board\.updateCard/, async (route) => {
      await held;
      await route.continue();
    });
    await promptField(page).fill(mine);
    await api.board.updateCard.mutate({ slug: "site", cardId: id, updates: { prompt: theirs } });
    release();
  };
  const first = await prompt();
  // Both texts add a paragraph to the same stored prompt, so they can be merged, with this page's
  // paragraph first.
  await typeBoth(`${first}\n\nMine`, `${first}\n\nTheirs`);
  const both = `${first}\n\nMine\n\nTheirs`;
  await expect.poll(prompt).toBe(both);
  await expect.poll(() => promptField(page).inputValue()).toBe(both);

  // Both texts replace the whole prompt, which leaves nothing to merge. The page must keep "My
  // line" through the reload, although the server holds "Another line".
  await typeBoth("My line", "Another line");
  const clash = page.getByRole("region", { name: "Prompt, changed elsewhere" });
  await clash.getByText("Another line").waitFor();
  await page.reload();
  await openProject(page);
  await page.getByText("open the card to see both").waitFor();
  await page.getByRole("group", { name: /^Fix the login/ }).click();
  await clash.getByText("Another line").waitFor();
  expect(await promptField(page).inputValue()).toBe("My line");
  await clash.getByRole("button", { name: "Keep mine" }).click();
  await expect.poll(prompt).toBe("My line");
  await expect.poll(() => clash.count()).toBe(0);
});

it("keeps the caret in place when another window changes the text around it", async () => {
  const { site, api, id, page } = await openCard();
  const prompt = async () => (await site.card(id))?.prompt;
  await promptField(page).fill("First\nMine \nLast");
  // Waits until the server has this text, so the other window's change starts from the same
  // version.
  await expect.poll(prompt).toBe("First\nMine \nLast");
  // Offset 11 is behind "Mine " and its space: six characters for the first line with its break,
  // then five. The other window adds eight characters before it, so the caret has to move to 19
  // for "words" to land in the same line.
  await promptField(page).evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(11, 11));
  const theirs = "First, theirs\nMine \nLast, theirs";
  await api.board.updateCard.mutate({ slug: "site", cardId: id, updates: { prompt: theirs } });
  await expect.poll(() => promptField(page).inputValue(), { timeout: 10_000 }).toBe(theirs);
  await page.keyboard.type("words");
  await expect.poll(prompt).toBe("First, theirs\nMine words\nLast, theirs");
});
