/*
 * Measures how long a key press takes to show in the reply field of a very long chat, and in a
 * bare text area as the scale. The chat is started through the server, lengthened on disk and
 * opened in a browser page. Both pages then record their own key times, which are read back after
 * the last round of typing.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";
import { lengthenConversation } from "../test/bench/long-conversation.js";
import { startServer } from "../test/bench/server.js";
import { agentEvent } from "../test/stand-ins/claude/control.js";
import { type Measured, quantile, type Row } from "./measure.js";
import { openPage } from "./page.js";
import { apiOf, withSite } from "./site.js";

const ANSWERS = 3_000;
const ROUNDS = 8;
const KEY_PAUSE_MS = 80;

/** From now on, records how long each key press takes until the page has drawn its effect. */
async function watchKeys(page: Page): Promise<void> {
  // This function runs inside the page and can use nothing from the code around it. It leaves the
  // times on window, where slowKey picks them up later.
  await page.evaluate(() => {
    const times: number[] = [];
    Object.assign(window, { times });
    // The frame callback runs before the page is drawn and the timeout after it, so the drawing
    // counts too. Both clocks start with the page: a key at 1,000 ms that is drawn by 1,016 ms
    // gives 16.
    const begin = ({ timeStamp }: Event) =>
      requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - timeStamp)));
    // Capturing at the window comes before the handlers of the page, which therefore cannot hide a
    // key by stopping the event.
    window.addEventListener("keydown", begin, { capture: true });
  });
}

async function typeInto(field: Locator): Promise<void> {
  await field.focus();
  for (const key of "A few words, typed at ease.") {
    await field.page().keyboard.press(key);
    await sleep(KEY_PAUSE_MS);
  }
}

async function slowKey(page: Page): Promise<number> {
  // Eight rounds of 27 keys give 216 times, of which about eleven are slower than this value.
  return quantile(await page.evaluate((): number[] => Reflect.get(window, "times")), 0.95);
}

function typeReply(): Promise<Measured> {
  return withSite(async ({ sandbox }) => {
    const plain = await openPage();
    await plain.setContent("<textarea rows=2></textarea>");

    const server = await startServer(sandbox);
    await apiOf(server).coworker.continueWithClaude.mutate({ title: "Long talk", prompt: "Hello" });
    // The first turn has to be over before answers are added to its conversation.
    await agentEvent(sandbox.agentDir, "turn-end", undefined, { timeoutMs: 60_000 });
    lengthenConversation(sandbox, { answers: ANSWERS });
    const page = await openPage();
    // Init scripts run before the scripts of a page, but only in later navigations, so this must
    // precede goto.
    await page.addInitScript(() => localStorage.setItem("voxbury:appMode", "coworker"));
    await page.goto(server.url);
    await page.getByTitle("Long talk", { exact: true }).first().click();
    // Counts headings to tell that the whole conversation is drawn, which relies on each answer
    // having one. Typing earlier would measure the loading.
    await page.waitForFunction(
      (answers) => document.querySelectorAll("[aria-label=Conversation] h2").length >= answers,
      ANSWERS,
      { timeout: 120_000 },
    );

    await Promise.all([plain, page].map(watchKeys));
    for (let round = 0; round < ROUNDS; round++) {
      await typeInto(plain.locator("textarea"));
      // The chat gains an answer before each round, so the typing does not meet a page at rest.
      lengthenConversation(sandbox, { answers: 1 });
      await typeInto(page.getByPlaceholder("Reply to Claude…"));
    }
    const measured = { bare: await slowKey(plain), ours: await slowKey(page) };
    await Promise.all([page.context().close(), plain.context().close()]);
    return measured;
  });
}

export const replyRow: Row = {
  path: `a key in a chat of ${ANSWERS} answers, 95th percentile`,
  tool: "the same field alone",
  unit: "ms",
  aim: { more: 10 },
  measure: typeReply,
};
