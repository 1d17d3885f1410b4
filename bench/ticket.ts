import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { openMarrowby } from "../test/bench/marrowby.js";
import { startServer } from "../test/bench/server.js";
import { compareTimes, type Measured, type Row, timeOf } from "./measure.js";
import { apiOf, fillBoard, withSite } from "./site.js";

const CARDS = 500;
const RUNS = 15;
/** How long an answer over the internet takes. */
const DELAY_MS = 300;

function moveOfCard(): Promise<Measured> {
  return withSite(async (site) => {
    const marrowby = await openMarrowby();
    marrowby.replace("* /**", { delayMs: DELAY_MS, json: { data: {} } });
    const config = { marrowbyBaseUrl: marrowby.url, marrowbyApiToken: "ticket-token" };
    // Written before the server starts, so that the address and token are in place when it does.
    writeFileSync(join(site.sandbox.dataDir, "config.json"), JSON.stringify(config));
    const [plain = "", linked = ""] = await fillBoard(site, CARDS);
    const api = apiOf(await startServer(site.sandbox));
    await api.board.updateCard.mutate({
      slug: "site",
      cardId: linked,
      updates: { marrowbyIssueKey: "SHOP-7" },
    });
    // Moves the card there and back and returns the average, because the two directions take different times.
    const move = (cardId: string) => async () => {
      // The card ends in "backlog", so each later run starts from the same column.
      const time = await timeOf(async () => {
        for (const toColumnId of ["review", "backlog"]) {
          await api.board.moveCard.mutate({ slug: "site", cardId, toColumnId });
        }
      });
      // The time covers two moves: 12 ms for both gives 6 ms for one.
      return time / 2;
    };
    return compareTimes(RUNS, move(plain), move(linked));
  });
}

export const ticketRow: Row = {
  path: "moving a card with a ticket",
  tool: "moving one without",
  unit: "ms",
  aim: { more: 5 },
  measure: moveOfCard,
};
