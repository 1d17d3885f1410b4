/*
 * Compares building a deck through `buildPresentation` with the bare cost of changing two files,
 * the items and the looks. `build` first fills both files and a copy of each, then creates the
 * server context, and only then lets `compareTimes` run the two sides. Both sides start from lists
 * of the same size, so the row shows what the builder adds to reading and writing them.
 */
import { join } from "node:path";
import type { PresentationChoices } from "../common/cowork/plans/presentation.js";
import type { CoworkerItem } from "../common/records/cowork.js";
import { createServerContext } from "../server/boot/create-server-context.js";
import { buildPresentation } from "../server/cowork/marketing/deck/build-presentation.js";
import { pickPresentationDna } from "../server/cowork/marketing/look/draw-look.js";
import { SAMPLE_PLAN } from "../server/cowork/marketing/plan.fixture.js";
import { loadConfig } from "../server/store/config.js";
import { updateJsonFile, writeJsonFile } from "../server/store/json-file.js";
import { getDataDir, getPresentationLooksPath } from "../server/store/paths.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import { withSite } from "./site.js";

const ITEMS = 500;
const PLANS = 50;
const PLAN_BYTES = 80_000;
const DECKS = 5_000;
const RUNS = 31;
const choices: PresentationChoices = { mood: "editorial", format: "both", dynamism: "full", depth: "full" };

/** Returns a plan for every tenth item, as long as the longest plans are. */
function itemAt(index: number): CoworkerItem {
  const at = new Date(1_700_000_000_000 + index).toISOString();
  // 500 / 50 is 10, so the items 0, 10, 20 and so on up to 490 are plans. Item 0 has to be one,
  // because `build` makes its deck from it.
  const isPlan = index % (ITEMS / PLANS) === 0;
  // The sentence has 22 characters, and `repeat` drops the fraction: 80,000 / 22 is 3,636.36, so
  // 3,636 copies make 79,992 characters.
  const executiveSummary = "Words for the client. ".repeat(PLAN_BYTES / 22);
  return {
    id: index.toString(16).padStart(8, "0"),
    type: isPlan ? "marketing-plan" : "chat",
    title: `Item ${index}`,
    input: { prompt: "Write something." },
    status: "ready",
    ...(isPlan && { output: { ...SAMPLE_PLAN, executiveSummary } }),
    createdAt: at,
    updatedAt: at,
  };
}

function build(): Promise<Measured> {
  return withSite(async () => {
    const items = Array.from({ length: ITEMS }, (_, index) => itemAt(index));
    const looks = Array.from({ length: DECKS }, (_, index) => pickPresentationDna(`${index}`, choices));
    const itemsPath = join(getDataDir(), "coworker/items.json");
    const looksPath = getPresentationLooksPath();
    // The bare tool changes copies. Otherwise the store would have to read its own files again each time.
    for (const suffix of ["", ".bare"]) {
      await writeJsonFile(itemsPath + suffix, items);
      await writeJsonFile(looksPath + suffix, looks);
    }
    const ctx = createServerContext(await loadConfig());
    const [item, look] = [items[0], looks[0]];
    return compareTimes(
      RUNS,
      async () => {
        await updateJsonFile<unknown[]>(`${looksPath}.bare`, (all) => [...(all ?? []), look]);
        // Puts the same item back in first place, so this list keeps its 500 entries, while the
        // list of looks grows by one with each call.
        await updateJsonFile<unknown[]>(`${itemsPath}.bare`, (all) => [item, ...(all ?? []).slice(1)]);
      },
      () => buildPresentation(ctx, { itemId: itemAt(0).id, choices }),
    );
  });
}

export const planRow: Row = {
  path: `building a deck, ${PLANS} plans and ${DECKS} earlier decks`,
  tool: "the same two changes of files",
  unit: "ms",
  aim: { times: 1.5 },
  measure: build,
};
