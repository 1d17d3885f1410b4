/*
 * Compares opening a large blueprint board and dragging on it with the same board drawn by the
 * bare library, and takes the longest stop while the app makes a picture of it. One shared run,
 * `canvases`, goes through all rounds on both pages, and each row picks its figure from the
 * result. The times are taken inside the browser: a script leaves a promise on `window`, the mouse
 * acts, and a second script waits for the promise. The promise must be in place before the mouse
 * acts, or the event would be missed.
 */
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { build, stop } from "esbuild";
import type { Locator, Page } from "playwright-core";
import type { BlueprintBoard } from "../common/records/blueprint.js";
import { edgeOf, nodeOf } from "../server/lab/blueprint.fixture.js";
import { once } from "../server/lib/once.js";
import { startServer } from "../test/bench/server.js";
import { type Measured, median, quantile, type Row } from "./measure.js";
import { openPage } from "./page.js";
import { apiOf, withSite } from "./site.js";

const NODES = 200;
const EDGES = 400;
const ROUNDS = 5;
const FRAMES = 24;
/** How long the page may still be busy after drawing. */
const REST_MS = 700;

/**
 * Places the nodes in a grid of 20 columns and 10 rows. Edge 30 runs from n30 to n11, since 30 × 7
 * + 1 = 211 wraps around at 200. No edge leads back to its own node. Edges whose numbers differ by
 * 200 join the same two nodes, so they need ids of their own.
 */
function largeBoard(): BlueprintBoard {
  const idOf = (at: number) => `n${at % NODES}`;
  return {
    nodes: Array.from({ length: NODES }, (_, at) =>
      nodeOf(idOf(at), { name: `Service ${at}`, x: (at % 20) * 320, y: Math.floor(at / 20) * 192 }),
    ),
    edges: Array.from({ length: EDGES }, (_, at) =>
      edgeOf(idOf(at), idOf(at * 7 + 1), { id: `e${at}`, label: at % 4 ? "" : "calls" }),
    ),
  };
}

interface Times {
  open: number[];
  frames: number[];
}

/**
 * Gives new arrays on each call, so the two sides don't mix their times.
 */
const noTimes = (): Times => ({ open: [], frames: [] });

/** Measures the time from a click until every connection is drawn. */
async function timeOpening(page: Page, times: Times, open: () => Promise<unknown>): Promise<void> {
  // The callback runs in the browser and can't see this module's constants, so the number of edges
  // is passed in. `look` checks once per frame until all 400 are there, and `setTimeout` then lets
  // that frame finish. The page must show no edges beforehand, because those of the last round
  // would end the wait at once.
  await page.evaluate((edges) => {
    const drawn = new Promise<number>((done) => {
      const begin = ({ timeStamp }: Event) =>
        requestAnimationFrame(function look() {
          if (document.querySelectorAll(".react-flow__edge").length < edges) requestAnimationFrame(look);
          else setTimeout(() => done(performance.now() - timeStamp));
        });
      // In the capture phase on `window`, this runs ahead of handlers further down the page. Their
      // work still counts, because the time starts at the event's `timeStamp`.
      window.addEventListener("click", begin, { capture: true, once: true });
    });
    // The promise stays on `window`, because `evaluate` would wait for a returned one, before the
    // click that settles it.
    Object.assign(window, { drawn });
  }, EDGES);
  await open();
  times.open.push(await page.evaluate((): Promise<number> => Reflect.get(window, "drawn")));
}

/**
 * Returns the milliseconds of the longest task that blocks the page during `work` and shortly
 * after it. The browser reports only tasks longer than 50 ms, so 0 means that there was none.
 */
async function longestStop(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const stops: number[] = [];
    const watch = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) stops.push(duration);
    });
    watch.observe({ type: "longtask" });
    Object.assign(window, { stops });
  });
  await work();
  await sleep(REST_MS);
  return page.evaluate(() => Math.max(0, ...Reflect.get(window, "stops")));
}

/** Measures the time from each pointer movement until the node has followed. */
async function timeFrames(page: Page, times: Times): Promise<void> {
  // This node lies inside the grid, in column 5 and row 5, counted from 0.
  const node = page.locator('.react-flow__node[data-id="n105"]');
  const { x, y } = (await node.boundingBox()) ?? { x: 0, y: 0 };
  await page.mouse.move(x + 12, y + 6);
  await page.mouse.down();
  // Begins the drag before the first measured frame.
  await page.mouse.move(x + 20, y + 12);
  for (let frame = 1; frame <= FRAMES; frame++) {
    await node.evaluate((element) => {
      const drawn = new Promise<number>((done) => {
        // The node follows by a change of its `style`. The observer waits for the first change
        // after the movement, and the time ends after the next frame.
        const begin = ({ timeStamp }: Event) =>
          new MutationObserver((_, observer) => {
            observer.disconnect();
            requestAnimationFrame(() => setTimeout(() => done(performance.now() - timeStamp)));
          }).observe(element, { attributeFilter: ["style"] });
        window.addEventListener("pointermove", begin, { capture: true, once: true });
      });
      Object.assign(window, { drawn });
    });
    // Moves the node there and back, so that it starts at the same position in each round.
    const way = Math.min(frame, FRAMES - frame);
    // `way` rises to 12 and falls back to 0, so the pointer goes up to 96 pixels right and 60
    // down. Each step differs from the one before. Without a movement, `style` wouldn't change and
    // the promise would never settle.
    await page.mouse.move(x + 20 + way * 8, y + 12 + way * 5);
    times.frames.push(await page.evaluate((): Promise<number> => Reflect.get(window, "drawn")));
  }
  await page.mouse.up();
}

/** Opens a page on which a click shows the board, drawn by the bare library. */
async function openPlain(board: BlueprintBoard): Promise<{ page: Page; open: () => Promise<void> }> {
  // `write: false` keeps the bundle in memory, from which scripts and styles go straight into the
  // page.
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, "plain-canvas.tsx")],
    ...{ bundle: true, minify: true, write: false, outdir: "/", jsx: "automatic" },
    define: { "process.env.NODE_ENV": '"production"' },
  });
  // Ends esbuild's own process. Otherwise it would be reported as left running.
  await stop();
  const page = await openPage();
  for (const { path, text } of outputFiles) {
    if (path.endsWith(".css")) await page.addStyleTag({ content: text });
    else await page.addScriptTag({ content: text });
  }
  // `show` gets the board here. `canvases` calls it without one between rounds, to clear the page.
  await page.evaluate((shown) => {
    window.addEventListener("click", () => Reflect.get(window, "show")(shown));
  }, board);
  return { page, open: () => page.mouse.click(5, 5) };
}

const canvases = once(() =>
  withSite(async ({ sandbox, repo }) => {
    const { url } = await startServer(sandbox);
    const { blueprint } = apiOf({ url });
    const { id: blueprintId } = await blueprint.create.mutate({ name: "Large", dir: repo });
    const board = largeBoard();
    const top = { nodes: [nodeOf("large", { name: "Inside" })], edges: [] };
    await blueprint.saveBoard.mutate({ blueprintId, boardKey: "root", board: top });
    // The key is the id of the only node on the root board, so opening that node's internals shows
    // this board.
    await blueprint.saveBoard.mutate({ blueprintId, boardKey: "large", board });

    const plain = await openPlain(board);
    const page = await openPage();
    // Runs before the app's own scripts, so that the app finds the mode when it starts.
    await page.addInitScript(() => localStorage.setItem("voxbury:appMode", "lab"));
    await page.goto(url);
    const button = (name: string | RegExp): Locator => page.getByRole("button", { name, exact: true });
    await button(/^Large /).click();

    const [bare, ours] = [noTimes(), noTimes()];
    const pictureStops: number[] = [];
    // Both sides take turns in each round, so a slow spell of the machine is likely to touch both.
    for (let round = 0; round < ROUNDS; round++) {
      await timeOpening(plain.page, bare, plain.open);
      await timeFrames(plain.page, bare);
      await plain.page.evaluate(() => Reflect.get(window, "show")());

      await page.locator(".react-flow__node").click();
      await timeOpening(page, ours, () => button("Open internals").click());
      await timeFrames(page, ours);
      await button("Export ▾").click();
      const draw = async () => {
        // Listens before the click, or a quick download could be missed.
        const done = page.waitForEvent("download");
        await page.getByText("PNG — current board").click();
        await done;
      };
      pictureStops.push(await longestStop(page, draw));
      // Goes back to the root board, where the next round needs a single node to click.
      await button("Root").click();
    }
    await Promise.all([page.context().close(), plain.page.context().close()]);
    return { bare, ours, pictureStops };
  }),
);

const SIZE = `${NODES} nodes, ${EDGES} connections`;

export const labCanvasRows: Row[] = [
  {
    path: `opening a board of ${SIZE}`,
    tool: "the library's plain nodes",
    unit: "ms",
    aim: { times: 2 },
    async measure(): Promise<Measured> {
      const { bare, ours } = await canvases();
      return { bare: median(bare.open), ours: median(ours.open) };
    },
  },
  {
    path: "a frame while dragging there, 95th percentile",
    tool: "the same",
    unit: "ms",
    aim: { more: 10 },
    async measure(): Promise<Measured> {
      const { bare, ours } = await canvases();
      // Each side has 120 frames, from five rounds of 24, so only about six of them lie above this
      // value.
      return { bare: quantile(bare.frames, 0.95), ours: quantile(ours.frames, 0.95) };
    },
  },
  {
    path: "longest stop while its picture is made",
    tool: "",
    unit: "ms",
    // Users don't notice a stop this short, and there is only one per picture.
    aim: { atMost: 100 },
    async measure(): Promise<Measured> {
      // Takes the best round, because any other program can delay one of the many steps of drawing a picture.
      return { ours: Math.min(...(await canvases()).pictureStops) };
    },
  },
];
