/*
 * Measures two waits in the Cowork screen of a browser page: a key typed into a long proposal, and
 * a deck from the click until it has loaded. Both rows go through `withCowork`, which stores the
 * items, starts the server and opens the page before the work begins. There `compareTimes` gets a
 * baseline and the measured case. What a round opens in the Cowork page is closed with Escape, so
 * that the next round can start with the same click.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { PresentationChoices } from "../common/cowork/plans/presentation.js";
import type { CoworkerItem } from "../common/records/cowork.js";
import { deckOf } from "../server/cowork/marketing/deck/build-presentation.js";
import { pickPresentationDna } from "../server/cowork/marketing/look/draw-look.js";
import { SAMPLE_PLAN } from "../server/cowork/marketing/plan.fixture.js";
import { writeJsonFile } from "../server/store/json-file.js";
import { getDataDir } from "../server/store/paths.js";
import { startServer } from "../test/bench/server.js";
import { compareTimes, type Measured, quantile, type Row } from "./measure.js";
import { openPage } from "./page.js";
import { withSite } from "./site.js";

const ROWS = 60;
const KEYS = 80;
const RUNS = 7;
const choices: PresentationChoices = { mood: "editorial", format: "both", dynamism: "full", depth: "full" };

function itemOf(id: string, title: string, output: object): CoworkerItem {
  const at = new Date(1_700_000_000_000).toISOString();
  const facts = { type: "marketing-plan", status: "ready", input: {}, createdAt: at, updatedAt: at };
  return { id, title, output, ...facts };
}

/**
 * With 2 rows this gives the competitors "Bank 0" and "Bank 1". Only the names differ, so the
 * number of rows is what sets a long proposal apart from a short one.
 */
const proposalOf = (rows: number) => ({
  proposalDraft: {
    market: {
      competitors: Array.from({ length: rows }, (_, at) => ({
        ...{ name: `Bank ${at}`, term: "6 months", rate: "4.1 %", min: "$500", notes: "Branches only" },
      })),
    },
  },
});

/** Runs `work` with the Cowork screen of a user who has these items. */
async function withCowork(
  items: readonly CoworkerItem[],
  work: (page: Page) => Promise<Measured>,
): Promise<Measured> {
  return withSite(async ({ sandbox }) => {
    // The file has to be in place before the server starts and the page loads, so that the items
    // are there from the beginning.
    await writeJsonFile(join(getDataDir(), "coworker/items.json"), items);
    const { url } = await startServer(sandbox);
    const page = await openPage();
    // An init script runs before the page's own scripts, so the app can find the mode on its first
    // load.
    await page.addInitScript(() => localStorage.setItem("voxbury:appMode", "coworker"));
    await page.goto(url);
    const measured = await work(page);
    await page.context().close();
    return measured;
  });
}

/**
 * A name given as text also matches as part of a longer name, and a click on several matches would
 * throw. Hence the first one.
 */
const itemRow = (page: Page, title: string) => page.getByRole("button", { name: title }).first();

/** Types into the last row. Returns the 95th percentile of the time that a key takes. */
async function timeOfKeys(page: Page, title: string): Promise<number> {
  await itemRow(page, title).click();
  const field = page.getByLabel("Notes", { exact: true }).last();
  // The loop runs inside the page, so the times hold no round trips to the browser driver. `KEYS`
  // goes in as an argument because the page can't see this module's constants.
  const times = await field.evaluate(async (input, count) => {
    const taken: number[] = [];
    for (let key = 0; key < count; key += 1) {
      const start = performance.now();
      input.focus();
      document.execCommand("insertText", false, "x");
      // Asking for the box forces the pending layout now, so its cost falls within the time of
      // this key.
      input.getBoundingClientRect();
      taken.push(performance.now() - start);
      // Gives the page a turn between two keys, outside the measured span.
      await new Promise((done) => setTimeout(done, 5));
    }
    return taken;
  }, KEYS);
  await page.keyboard.press("Escape");
  return quantile(times, 0.95);
}

const keyRow: Row = {
  path: `a key in a proposal of ${ROWS} rows, 95th percentile`,
  tool: "the same field alone",
  unit: "ms",
  aim: { more: 10 },
  // Both sides type the same 80 keys in the same page. They differ in the proposal, which has 1
  // row or 60.
  measure: () =>
    withCowork([itemOf("a", "Long", proposalOf(ROWS)), itemOf("b", "Short", proposalOf(1))], (page) =>
      compareTimes(
        RUNS,
        () => timeOfKeys(page, "Short"),
        () => timeOfKeys(page, "Long"),
      ),
    ),
};

const plan = { ...SAMPLE_PLAN, presentation: { dna: pickPresentationDna("a", choices), choices } };

/** Returns the milliseconds from the click until the frame has loaded, as the page measures it. */
function timeOfDeck(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const buttons = [...document.querySelectorAll("button")];
    const start = performance.now();
    // A load event doesn't bubble, so the document can notice the frame's only while capturing.
    // The listener must be in place before the click, or a quick load could pass unnoticed.
    const loaded = new Promise((done) =>
      document.addEventListener("load", done, { capture: true, once: true }),
    );
    buttons.find(({ textContent }) => textContent === "Build presentation")?.click();
    await loaded;
    return performance.now() - start;
  });
}

const deckRow: Row = {
  path: "from the click to the last deck",
  tool: "the same page in a tab",
  unit: "ms",
  aim: { more: 300 },
  measure: () =>
    withCowork([itemOf("a", "Plan", plan)], async (page) => {
      const html = deckOf(plan) ?? "";
      // The baseline has a page of its own, because `setContent` replaces the whole document and
      // would wipe out the Cowork screen.
      const tab = await openPage();
      await itemRow(page, "Plan").click();
      await page.getByRole("button", { name: "Build presentation" }).waitFor();
      const times = await compareTimes(
        RUNS,
        () => tab.setContent(html),
        async () => {
          const time = await timeOfDeck(page);
          await page.keyboard.press("Escape");
          return time;
        },
      );
      await tab.context().close();
      return times;
    }),
};

export const planPageRows: readonly Row[] = [keyRow, deckRow];
