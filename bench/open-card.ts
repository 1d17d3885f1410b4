/*
 * Measures the time from the click on a card until its terminal shows text, for a session that has
 * already printed 15,000 lines. The session is started once and keeps waiting, while each of the
 * seven rounds opens a page of its own. The page takes the time itself, so the delay between this
 * process and the browser isn't part of it.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { startServer } from "../test/bench/server.js";
import { type AgentLogEntry, agentEvent } from "../test/stand-ins/claude/control.js";
import { type Measured, median, type Row } from "./measure.js";
import { board, openBoard, openPage } from "./page.js";
import { apiOf, withSite } from "./site.js";

/** More lines than tmux and the page keep. */
const HISTORY_LINES = 15_000;

function openCard(): Promise<Measured> {
  return withSite(async (site) => {
    const line = "What the agent did and why, at some length".repeat(2);
    const id = await site.addCard({
      title: "Long work",
      prompt: `print: ${HISTORY_LINES} ${line}\nuntil: go`,
    });
    const server = await startServer(site.sandbox);
    await apiOf(server).session.start.mutate({ slug: "site", cardId: id });
    // The prompt's second order is reached after the printing, so this entry means that the
    // history is complete.
    const isPrinted = ({ verb }: AgentLogEntry) => verb === "until";
    await agentEvent(site.sandbox.agentDir, "order", isPrinted, { timeoutMs: 60_000 });

    const times: number[] = [];
    for (let round = 0; round < 7; round++) {
      const page = await openPage();
      await openBoard(page, server.url);
      // Users look at the board before they open a card.
      await sleep(2_000);
      // The listener has to be in place before the click. The promise is put on `window` and not
      // returned, because `evaluate` would wait for it and the click would never come.
      await page.evaluate(() => {
        const shown = new Promise<number>((done) => {
          window.addEventListener(
            "click",
            ({ timeStamp }) => {
              // Looks again in each frame until the rows contain the text. An event's `timeStamp`
              // and `performance.now()` share one clock, so their difference is the time since the
              // click.
              const check = () => {
                const rows = [...document.querySelectorAll(".xterm-rows")];
                if (rows.some((each) => each.textContent?.includes("esc")))
                  done(performance.now() - timeStamp);
                else requestAnimationFrame(check);
              };
              check();
            },
            { capture: true, once: true },
          );
        });
        Object.assign(window, { shown });
      });
      await board(page).getByText("Long work").click();
      times.push(await page.evaluate((): Promise<number> => Reflect.get(window, "shown")));
      await page.context().close();
    }
    return { ours: median(times) };
  });
}

export const openCardRow: Row = {
  path: "opening a card with a full history",
  tool: "",
  unit: "ms",
  aim: { atMost: 300 },
  measure: openCard,
};
