/*
 * Times one change to a full board and three queries about it, each beside simpler work that gives
 * the scale. Every measurement builds its own site and hands functions to compareTimes. The
 * queries go through a started server, whereas the change runs on the site's board object inside
 * this process.
 */
import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { startServer } from "../test/bench/server.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import { apiOf, boardFile, fillBoard, run, withSite } from "./site.js";

const CARDS = 2_000;
const RUNS = 15;

type Api = ReturnType<typeof apiOf>;

/** Compares one query about an unchanged full board with parsing its file. */
function question(path: string, ask: (api: Api) => Promise<unknown>): Row {
  return {
    path: `${path}, ${CARDS} cards`,
    tool: "a Node that parses the file",
    unit: "ms",
    aim: { times: 1 },
    measure: () =>
      withSite(async (site) => {
        await fillBoard(site, CARDS);
        const api = apiOf(await startServer(site.sandbox));
        // This first answer goes unmeasured, so work the server does only once stays out of the
        // times.
        await ask(api);
        return compareTimes(
          RUNS,
          () => run(process.execPath, ["-e", `JSON.parse(fs.readFileSync("${boardFile(site)}", "utf8"))`]),
          () => ask(api),
        );
      }),
  };
}

function changeOfCard(): Promise<Measured> {
  return withSite(async (site) => {
    const [id = ""] = await fillBoard(site, CARDS);
    const path = boardFile(site);
    let count = 0;
    return compareTimes(
      RUNS,
      async () => {
        const board = JSON.parse(readFileSync(path, "utf8"));
        // Both sides share one counter, so no title comes twice and each run has a real change to
        // write.
        board.cards[0].title = `By hand ${count++}`;
        // Writes beside the board and then renames, so that a reader meets the old file or the new
        // one, never half of one.
        writeFileSync(`${path}.new`, JSON.stringify(board, null, 2));
        renameSync(`${path}.new`, path);
      },
      () => site.board.updateCard(id, { title: `Ours ${count++}` }),
    );
  });
}

/** Times 20 queries together, because a single one is too short for the clock. */
function dependencies(): Promise<Measured> {
  return withSite(async (site) => {
    const server = await startServer(site.sandbox);
    const api = apiOf(server);
    const ask = async () => {
      for (let at = 0; at < 20; at++) await api.board.getDependencies.query({ slug: "site" });
    };
    await ask();
    // Only the time of ask is wanted, so the other side does nothing. This must precede fillBoard,
    // because the same server answers for the empty and the full board.
    const { ours: bare } = await compareTimes(RUNS, async () => {}, ask);
    await fillBoard(site, CARDS);
    await ask();
    const { ours } = await compareTimes(RUNS, async () => {}, ask);
    // Each time covers 20 queries, so a batch of 30 ms is reported as 1.5 ms.
    return { bare: bare / 20, ours: ours / 20 };
  });
}

export const boardRows: Row[] = [
  {
    path: `one change to a board of ${CARDS} cards`,
    tool: "parsing and writing the file",
    unit: "ms",
    aim: { times: 2 },
    measure: changeOfCard,
  },
  {
    path: `board.getDependencies, ${CARDS} cards`,
    tool: "the same of an empty board",
    unit: "ms",
    aim: { times: 1.5 },
    measure: dependencies,
  },
  question("board.getCards", (api) => api.board.getCards.query({ slug: "site" })),
  question("board.getColumns", (api) => api.board.getColumns.query({ slug: "site" })),
];
