/*
 * Drives chats in a browser against a started server and a scripted agent, whose script is the
 * prompt itself: lines such as "reply:", "until:" and "ask:" tell it what to do. Each test has its
 * own sandbox, and the test and the agent meet in its `agentDir`: the test waits there for logged
 * events, and steers or releases the agent. What the user sees is read from the page. Sending
 * returns before the agent has the text, so the tests wait for an event or a text before each step
 * that depends on it.
 */
import { renameSync, rmSync, writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  agentEvent,
  agentLog,
  apiOf,
  openPage,
  openSandbox,
  type PageOptions,
  releaseAgent,
  startServer,
  steerAgent,
} from "../bench/index.js";
import { lengthenConversation } from "../bench/long-conversation.js";

/**
 * The same 30 seconds in two shapes: Playwright's waits and Vitest's polls take `timeout`, while
 * `agentEvent` takes `timeoutMs`.
 */
const LIMIT = { timeout: 30_000 };
const AGENT_LIMIT = { timeoutMs: 30_000 };
/**
 * With a string, `exact` demands the whole name, so "Send" can't match a longer name that contains
 * it. Playwright ignores `exact` for a regular expression.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const reply = (page: Page) => page.getByPlaceholder("Reply to Claude…");
/**
 * Looks only in the side panel, because the text that serves as a title also occurs in the
 * conversation. A chat started on the page is found here by its first prompt.
 */
const chat = (page: Page, title: string) =>
  page.getByRole("complementary", { name: "Recent work" }).getByTitle(title, { exact: true });
const talk = (page: Page) => page.getByRole("region", { name: "Conversation" });

/**
 * The mode is stored per origin, so a page of the server has to be open before it can be set. The
 * reload makes the app start with it.
 */
async function openCowork(url: string, options?: PageOptions): Promise<Page> {
  const page = await openPage(url, options);
  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "coworker"));
  await page.reload();
  return page;
}

/**
 * Replaces whatever is in the reply field and returns as soon as Enter is pressed. Callers have to
 * wait for the effect themselves.
 */
async function say(page: Page, text: string): Promise<void> {
  await reply(page).fill(text);
  await reply(page).press("Enter");
}

/** Returns the texts of the conversation, without the agent's current activity. */
const words = (page: Page) =>
  talk(page)
    .locator("p")
    .evaluateAll((all) =>
      all
        .filter((each) => !each.querySelector("[role=status]") && !each.matches(".sr-only"))
        // Only screen readers get the name of the speaker.
        .map((each) => each.textContent?.replace(/^You: /, "")),
    );

it("follows a conversation through questions, pauses and a restart of the server", async () => {
  const sandbox = openSandbox();
  const server = await startServer(sandbox);
  // The server is stopped below while the page stays open, so failed requests and a broken
  // WebSocket are expected here.
  const page = await openCowork(server.url, { expectErrors: [/Failed to load|WebSocket|net::ERR/] });
  await page.getByPlaceholder("Ask your coworker").fill("reply: First answer");
  await page.keyboard.press("Enter");
  await talk(page).getByText("First answer", { exact: true }).waitFor(LIMIT);

  // The agent is still running, so the reply reaches it at once.
  await say(page, "until: go\nreply: Second answer");
  // Holds the test until the agent is in the middle of its turn. Otherwise the next text could
  // arrive before there is any work to interrupt.
  await agentEvent(sandbox.agentDir, "order", ({ verb }) => verb === "until", AGENT_LIMIT);
  // Has to be set before the text is sent. The agent then reads it within the current turn, which
  // is why "Shorter, please" gets no answer of its own below.
  steerAgent(sandbox.agentDir, { takesTextsIn: true });
  await say(page, "Shorter, please");
  await agentEvent(sandbox.agentDir, "prompt", ({ text }) => text === "Shorter, please", AGENT_LIMIT);
  // Released only after the agent has logged the text, so "Second answer" can't come before
  // "Shorter, please".
  releaseAgent(sandbox.agentDir, "go");
  const first = ["reply: First answer", "First answer", "until: go\nreply: Second answer"];
  const second = ["Shorter, please", "Second answer"];
  // Compares the whole conversation, so a text that is missing, doubled or in the wrong place
  // fails too.
  await expect.poll(() => words(page), LIMIT).toEqual([...first, ...second]);

  await say(page, "ask: Which one? | Red | Blue\nreply: Third answer");
  const question = page.getByRole("region", { name: "Claude's question" });
  await question.waitFor(LIMIT);
  const recent = page.getByRole("complementary", { name: "Recent work" });
  await recent.getByText("Needs you").last().waitFor(LIMIT);
  await recent.getByText("Asks: Which one?").waitFor(LIMIT);
  // Claude would get this text as a separate request after the question, so it is refused.
  await say(page, "Blue, please");
  await page.getByText("Claude waits for an answer to its question. Choose one above first.").waitFor(LIMIT);
  // A refused text stays in the field, so the user doesn't have to type it again.
  await expect.poll(() => reply(page).inputValue(), LIMIT).toBe("Blue, please");
  // The notice must not cover the "Send" button.
  await page.setViewportSize({ width: 1024, height: 768 });
  // A trial click checks that the button can be hit, without hitting it. If something covered the
  // button, this would time out after two seconds.
  await button(page, "Send").click({ trial: true, timeout: 2_000 });
  await page.setViewportSize({ width: 1280, height: 720 });
  await reply(page).fill("");
  await question.getByRole("button", { name: /Blue/ }).click();
  expect(await agentEvent(sandbox.agentDir, "answer", undefined, AGENT_LIMIT)).toMatchObject({
    label: "Blue",
  });
  // The choice is shown as one entry made of question and answer. "Blue, please" is absent from
  // the list, because the refused text never became part of the conversation.
  const third = ["ask: Which one? | Red | Blue\nreply: Third answer", "Which one? → Blue", "Third answer"];
  const all = [...first, ...second, ...third];
  await expect.poll(() => words(page), LIMIT).toEqual(all);
  // After answering, the user can keep typing.
  expect(await reply(page).evaluate((field) => field === document.activeElement)).toBe(true);

  await server.stop();
  // The page isn't reloaded, so it can only find the new server at the same address.
  const { url } = await startServer(sandbox, { port: server.port });
  expect(url).toBe(server.url);
  // From now on the agent leaves texts unread while it works, so "Thanks" is still waiting when
  // the chat is paused.
  steerAgent(sandbox.agentDir, { takesTextsIn: false });
  await say(page, "until: never");
  // Nothing releases "never", so the turn lasts until the pause ends it. `words` is a field of the
  // logged event here, not the function above.
  await agentEvent(sandbox.agentDir, "order", ({ words }) => words === "never", AGENT_LIMIT);
  await say(page, "Thanks");
  await agentEvent(sandbox.agentDir, "prompt", ({ text }) => text === "Thanks", AGENT_LIMIT);
  await button(page, "Pause").click();
  // The agent was stopped before it read this reply, so the text comes back.
  await expect.poll(() => reply(page).inputValue(), LIMIT).toBe("Thanks");
  await page.getByText("This chat is paused, so typing below will not reach Claude.").waitFor(LIMIT);
  // In a paused chat Enter sends nothing. It brings up another notice, and the text stays.
  await reply(page).press("Enter");
  await page.getByText("This chat is paused. Click Resume chat to pick it back up.").waitFor(LIMIT);
  await expect.poll(() => reply(page).inputValue(), LIMIT).toBe("Thanks");
  await button(page, "Resume chat").first().click();
  await page.getByText("Session resumed.").waitFor(LIMIT);
  await reply(page).press("Enter");
  // Resuming adds "Continue with the task." and its "Done." before the user's own text. "Thanks"
  // occurs once, although Enter was pressed on it three times: before the pause, during it and
  // after it.
  await expect
    .poll(() => words(page), LIMIT)
    .toEqual([...all, "until: never", "Continue with the task.", "Done.", "Thanks", "Done."]);
});

it("can start a chat whose first start failed", async () => {
  const sandbox = openSandbox();
  const { url } = await startServer(sandbox);
  const page = await openCowork(url, { expectErrors: [/Failed to load/] });
  // No folder can be created for the agent.
  renameSync(sandbox.worktreeDir, `${sandbox.worktreeDir}-away`);
  // A plain file at this path makes it impossible to create a folder below it. If the directory
  // were merely missing, it could be created again.
  writeFileSync(sandbox.worktreeDir, "");
  const composer = page.getByPlaceholder("Ask your coworker");
  await composer.fill("reply: Here I am");
  await composer.press("Enter");
  // The text returns to the field when the start fails.
  await expect.poll(() => composer.inputValue(), LIMIT).toBe("reply: Here I am");
  // Plenara asks what to do, because the disk may only be disconnected for a moment.
  await page.getByRole("dialog").waitFor(LIMIT);
  await page.keyboard.press("Escape");

  // The chat is listed in spite of the failed start, and it is paused, so it can be resumed once
  // the folder is back.
  await chat(page, "reply: Here I am").click();
  await page.getByText("This chat is paused, so typing below will not reach Claude.").waitFor(LIMIT);
  // The file has to go first, because a directory can't be renamed onto a plain file.
  rmSync(sandbox.worktreeDir);
  renameSync(`${sandbox.worktreeDir}-away`, sandbox.worktreeDir);
  await button(page, "Resume chat").first().click();
  await talk(page).getByText("Here I am", { exact: true }).waitFor(LIMIT);
  expect(await page.getByRole("dialog").count()).toBe(0);
  // The failed attempt never got as far as starting an agent, so the only start in the log is that
  // of the resumed chat.
  expect(
    agentLog(sandbox.agentDir).filter(({ event, terminal }) => event === "start" && terminal),
  ).toHaveLength(1);
});

it("doesn't offer to resume a chat whose card was deleted", async () => {
  const sandbox = openSandbox();
  const server = await startServer(sandbox);
  const { board, coworker } = apiOf(server);
  const { slug, cardId } = await coworker.continueWithClaude.mutate({ title: "Bread", prompt: "reply: Rye" });
  // Lets the agent finish first, so that there is a conversation to show after the card is gone.
  await agentEvent(sandbox.agentDir, "turn-end", undefined, AGENT_LIMIT);
  // Two steps, because emptying the trash deletes only what was put there before.
  await board.trashCard.mutate({ slug, cardId });
  await board.emptyTrash.mutate({ slug });
  // Opened only after the deletion, so the page can't rely on anything it saw while the card
  // existed.
  const page = await openCowork(server.url);
  // The chat counts neither as working nor as waiting for the user.
  await button(page, "Active 0").waitFor(LIMIT);
  // The chat is still listed under "All", although "Active" doesn't count it.
  await button(page, "All 1").click();
  await chat(page, "Bread").click();
  await page.getByText("This chat's card was deleted from its board").waitFor(LIMIT);
  await talk(page).getByText("reply: Rye").waitFor(LIMIT);
  // `count` doesn't wait, so it is read only after the notice and the conversation have appeared.
  expect(await button(page, "Resume chat").count()).toBe(0);
});

it("can be used by keyboard alone at 200 % zoom, even in a long conversation", async () => {
  const sandbox = openSandbox();
  const { url } = await startServer(sandbox);
  const page = await openCowork(url, { viewport: { width: 1280, height: 800 } });
  await page.getByPlaceholder("Ask your coworker").fill("reply: Hello");
  await page.keyboard.press("Enter");
  await talk(page).getByText("Hello", { exact: true }).waitFor(LIMIT);
  expect(await reply(page).evaluate((field) => field === document.activeElement)).toBe(true);
  // Leaves the chat before it grows, so that it is opened anew with all 300 answers.
  await button(page, "Back").press("Enter");
  lengthenConversation(sandbox, { answers: 300 });
  await chat(page, "reply: Hello").press("Enter");
  // The number of pixels hidden below the visible part. With a height of 5000, a pane of 400 and a
  // scroll position of 4600, it is 0, which means the end is in view. Rounding is needed because
  // `scrollTop` can be a fraction.
  const gapToEnd = () =>
    talk(page).evaluate((pane) => Math.round(pane.scrollHeight - pane.clientHeight - pane.scrollTop));
  await talk(page).getByText("End of answer 300.").waitFor(LIMIT);
  await expect.poll(gapToEnd, LIMIT).toBe(0);

  // As large as the same window at 200 % zoom, where the side panels make room for the conversation.
  await page.setViewportSize({ width: 640, height: 400 });
  await button(page, "Expand Session").press("Enter");
  await page.getByTitle("Rename", { exact: true }).press("Enter");
  const title = page.getByRole("textbox", { name: "Title" });
  // Typed without choosing a field, so this works only if "Rename" moves the focus to the title.
  // Escape then drops the new name but leaves the panel open, since "Rename" can be pressed again.
  await page.keyboard.type("Nobody wants this");
  await page.keyboard.press("Escape");
  await page.getByTitle("Rename", { exact: true }).press("Enter");
  await title.waitFor(LIMIT);
  await page.keyboard.type("2025 budget");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "2025 budget" }).waitFor(LIMIT);
  // No renaming is in progress now, so this Escape closes the panel itself.
  await page.keyboard.press("Escape");
  await button(page, "Expand Session").waitFor(LIMIT);

  await reply(page).focus();
  await page.keyboard.type("reply: The new");
  // While the user composes a character with an input method, Enter only confirms it.
  await reply(page).dispatchEvent("keydown", { key: "Enter", isComposing: true, bubbles: true });
  // Had the Enter above sent the text, the agent would have answered "The new", and the exact text
  // awaited below would never appear.
  await page.keyboard.type(" answer");
  await page.keyboard.press("Enter");
  await talk(page).getByText("The new answer", { exact: true }).waitFor(LIMIT);
  await expect.poll(gapToEnd, LIMIT).toBe(0);

  // A user who has scrolled up stays there when new answers arrive.
  await talk(page).focus();
  await page.keyboard.press("PageUp");
  await page.keyboard.press("PageUp");
  await expect.poll(gapToEnd, LIMIT).toBeGreaterThan(100);
  // The conversation scrolls smoothly, so wait until it stops.
  const moved = async () => (await gapToEnd()) - (await page.waitForTimeout(200).then(gapToEnd));
  // `moved` measures the gap, waits 200 ms and measures again. Gaps of 900 and then 940 give -40,
  // so the pane is still moving; equal gaps give 0.
  await expect.poll(moved, LIMIT).toBe(0);
  // Keeps hold of the first paragraph at or below the pane's upper edge. Its place on the screen
  // shows whether the user's view has moved. If the page replaced the element, the detached one
  // would report 0.
  const inSight = await talk(page).evaluateHandle((pane) => {
    const { top } = pane.getBoundingClientRect();
    return [...pane.querySelectorAll("p")].find((each) => each.getBoundingClientRect().top >= top);
  });
  const placeOf = () => inSight.evaluate((each) => each?.getBoundingClientRect().top);
  const before = await placeOf();
  lengthenConversation(sandbox, { answers: 2 });
  await talk(page)
    .getByText("End of answer 2.")
    .last()
    .waitFor({ state: "attached", ...LIMIT });
  expect(await placeOf()).toBe(before);

  await button(page, "Add to this message").press("Enter");
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  await page.getByRole("menuitem", { name: /^\/clear/ }).press("Enter");
  // The next message must not go out before the agent has received the command, or it could still
  // belong to the old conversation.
  await agentEvent(sandbox.agentDir, "command-typed", undefined, AGENT_LIMIT);
  await say(page, "reply: A new beginning");
  // Only the new exchange is left of more than 300 answers.
  await expect.poll(() => words(page), LIMIT).toEqual(["reply: A new beginning", "A new beginning"]);
});
