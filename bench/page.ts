/*
 * Measures the web page in a real browser: what its first load costs, what it and the server do
 * while nobody uses them, and how fast keys and drags are drawn. Several rows share each of these
 * recordings, so they are wrapped in `once` and start when the first row asks. `openPage`,
 * `openBoard` and `board` also serve other measurements. Times of events are taken inside the
 * page, and the rows at rest count entries instead of time.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import type { Page } from "playwright-core";
import { once } from "../server/lib/once.js";
import { openBrowser } from "../test/bench/browser.js";
import { startServer } from "../test/bench/server.js";
import type { Site } from "../test/flows/session-server.js";
import { type Measured, median, type Row, timeOf } from "./measure.js";
import { addProjects, fillBoard, run, withSite } from "./site.js";

const FEW_CARDS = 10;
const MANY_CARDS = 500;
const REST_MS = 12_000;

/** Opens a page that shows terminals as text instead of with WebGL, so that we can read them. */
export async function openPage(): Promise<Page> {
  const context = await (await openBrowser()).newContext({ viewport: { width: 1400, height: 900 } });
  const page = await context.newPage();
  // Has to run before the page's own scripts, which ask for a context as they start. Refusing
  // "webgl2" makes the terminal fall back to elements with text; requests for other contexts go
  // through unchanged.
  await page.addInitScript(() => {
    const getContext = HTMLCanvasElement.prototype.getContext;
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, ...args: unknown[]) {
      return args[0] === "webgl2" ? null : Reflect.apply(getContext, this, args);
    };
  });
  return page;
}

export const board = (page: Page) => page.getByRole("region", { name: "Board", exact: true });

/**
 * Waits for the first card, so the board needs at least one.
 */
export async function openBoard(page: Page, url: string): Promise<void> {
  await page.goto(url);
  await page
    .getByRole("navigation", { name: "Projects" })
    .getByTitle("Site", { exact: true })
    .first()
    .click();
  await board(page).getByRole("group").first().waitFor();
}

const firstLoad = once(() =>
  withSite(async (site) => {
    await addProjects(site, 50);
    await fillBoard(site, FEW_CARDS);
    const server = await startServer(site.sandbox);
    const times: { bare: number[]; ours: number[] } = { bare: [], ours: [] };
    const sizes = { js: 0, css: 0 };
    for (let round = 0; round < 5; round++) {
      const page = await openPage();
      const urls: string[] = [];
      // Listens before `goto`, or the first responses would be missed.
      page.on("response", (response) => urls.push(response.url()));
      const time = await timeOf(async () => {
        await page.goto(server.url);
        await page.getByRole("navigation", { name: "Projects" }).getByText("Project 50").waitFor();
      });
      times.ours.push(time);
      // Scripts may still arrive after the projects are visible. Wait for them, because they count
      // towards the size and belong to what curl fetches.
      await page.waitForLoadState("networkidle");
      await page.context().close();
      const files = urls.filter((url) => /\.(js|css)$/.test(url));
      times.bare.push(await timeOf(() => run("curl", ["--silent", "--fail", server.url, ...files])));
      // Overwritten in each round, so the sizes are those of the last one. The times are medians
      // of all five.
      sizes.js = await packedSize(files.filter((url) => url.endsWith(".js")));
      sizes.css = await packedSize(files.filter((url) => url.endsWith(".css")));
    }
    return { ...sizes, time: { bare: median(times.bare), ours: median(times.ours) } };
  }),
);

/** Returns the compressed size in kB. */
async function packedSize(urls: readonly string[]): Promise<number> {
  const bodies = await Promise.all(urls.map(async (url) => (await fetch(url)).arrayBuffer()));
  // Compresses each file on its own, as they are sent separately. 230,000 bytes are 230 kB.
  return bodies.reduce((sum, body) => sum + gzipSync(new Uint8Array(body)).length, 0) / 1000;
}

/** Records what a page with a full board, and its server, do while nobody uses them. */
const atRest = once(() =>
  withSite(async (site) => {
    const { sandbox } = site;
    await addProjects(site, 60);
    await fillBoard(site, MANY_CARDS);
    const log = join(sandbox.root, "git-calls");
    // Looks up the real git before the wrapper exists. The wrapper calls it by its full path and
    // so can't end up calling itself.
    const { stdout: git } = await run("sh", ["-c", "command -v git"]);
    const wrapper = `#!/bin/sh\necho "$*" >>${log}\nexec ${git.trim()} "$@"\n`;
    writeFileSync(join(sandbox.binDir, "git"), wrapper, { mode: 0o755 });
    // Starts after the wrapper is written, so that the server's calls of git go through it from
    // the beginning.
    const server = await startServer(sandbox);
    const page = await openPage();
    await openBoard(page, server.url);
    // Wait until the work that follows a start is done.
    await sleep(REST_MS);
    await page.evaluate(() => {
      const seen: string[] = [];
      Object.assign(window, { seen });
      const nameOf = (node: Node | null) => (node instanceof Element ? node.outerHTML.slice(0, 120) : "text");
      // Covers the whole document: added and removed nodes, attributes and text. Changes that
      // leave the page looking the same count too.
      new MutationObserver((changes) => {
        for (const { type, target } of changes) seen.push(`${type} ${nameOf(target)}`);
      }).observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
      const { setItem } = Storage.prototype;
      // Writing to storage changes no element, so the observer can't see it. The replacement notes
      // the name and then stores as usual. It sits on the prototype and thus covers both local and
      // session storage.
      Storage.prototype.setItem = function (name, value) {
        seen.push(`stored ${name}`);
        setItem.call(this, name, value);
      };
    });
    await sleep(REST_MS);
    const changes = await page.evaluate((): string[] => Reflect.get(window, "seen"));
    await page.context().close();

    // An open page asks for its project's branch, so watch the server without a page.
    await sleep(1_000);
    const before = filesOf(sandbox.dataDir);
    // Drops the calls made so far, so that the log holds just those of the quiet period that
    // follows.
    writeFileSync(log, "");
    await sleep(REST_MS);
    // A file counts if its state differs or if it is new, since `before` then has no entry. Files
    // that were deleted don't count.
    const written = [...filesOf(sandbox.dataDir)].flatMap(([path, state]) =>
      before.get(path) === state ? [] : [path],
    );
    const calls = readFileSync(log, "utf8").split("\n").filter(Boolean);
    return { changes, written, calls };
  }),
);

function filesOf(folder: string): Map<string, string> {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  return new Map(
    entries.map((entry) => {
      const path = join(entry.parentPath, entry.name);
      // Replacing a file by renaming another over it changes the inode, and writing in place
      // changes the time, so the pair reveals both. A file may vanish between the listing and this
      // call. It then gets "undefined undefined" instead of an error.
      const { ino, mtimeMs } = statSync(path, { throwIfNoEntry: false }) ?? {};
      return [path, `${ino} ${mtimeMs}`];
    }),
  );
}

/** Returns the milliseconds from an event until its effect is drawn. */
async function timeToDraw(page: Page, event: string, act: () => Promise<void>): Promise<number> {
  // Installs the listener and returns before `act` causes the event. Capturing on `window` runs it
  // ahead of the handlers further down.
  await page.evaluate((name) => {
    const drawn = new Promise<number>((done) => {
      const begin = ({ timeStamp }: Event) =>
        requestAnimationFrame(() => setTimeout(() => done(performance.now() - timeStamp)));
      window.addEventListener(name, begin, { capture: true, once: true });
    });
    Object.assign(window, { drawn });
  }, event);
  await act();
  return page.evaluate((): Promise<number> => Reflect.get(window, "drawn"));
}

async function boardTimes(site: Site, url: string, cards: number) {
  await fillBoard(site, cards);
  const page = await openPage();
  await openBoard(page, url);
  // `nth` counts from 0, so this is the last card. It may lie outside the visible part, hence
  // "attached" instead of visible.
  await board(page)
    .getByRole("group")
    .nth(cards - 1)
    .waitFor({ state: "attached" });
  await sleep(1_000);
  const search = page.getByPlaceholder("Search cards or card id...");
  await search.focus();
  const keys: number[] = [];
  // Types 18 keys into one growing text, so the search matches fewer cards as it goes on. The
  // median is the value at index 9 of the sorted times.
  for (const key of "task 1task 2task 3") {
    keys.push(await timeToDraw(page, "keydown", () => page.keyboard.press(key)));
    await sleep(150);
  }
  await search.fill("");
  await sleep(500);

  const from = await board(page).getByRole("group").first().boundingBox();
  if (!from) throw new Error("The board shows no card.");
  await page.mouse.move(from.x + 60, from.y + 20);
  await page.mouse.down();
  // These first moves get the drag going, so its start isn't among the timed steps.
  await page.mouse.move(from.x + 80, from.y + 40, { steps: 5 });
  const steps: number[] = [];
  for (let step = 0; step < 30; step++) {
    // Continues from where the drag began. The last of the 30 steps is 428 to the right and 185
    // down from the card's corner.
    const [x, y] = [from.x + 80 + step * 12, from.y + 40 + step * 5];
    steps.push(await timeToDraw(page, "pointermove", () => page.mouse.move(x, y)));
  }
  await page.keyboard.press("Escape");
  await page.mouse.up();
  await page.context().close();
  return { key: median(keys), step: median(steps) };
}

const boards = once(() =>
  withSite(async (site) => {
    const { url } = await startServer(site.sandbox);
    // Both boards are on the same site, so the small one has to be measured before the many cards
    // are added.
    const few = await boardTimes(site, url, FEW_CARDS);
    const many = await boardTimes(site, url, MANY_CARDS);
    const beside = (what: "key" | "step"): Measured => ({ bare: few[what], ours: many[what] });
    return { key: beside("key"), step: beside("step") };
  }),
);

/**
 * With a maximum of 0, a single entry misses the limit, and the entries are then printed as
 * details to show what happened.
 */
const count = (path: string, what: "changes" | "written" | "calls"): Row => ({
  path,
  tool: "",
  unit: "",
  aim: { atMost: 0 },
  async measure() {
    const details = (await atRest())[what];
    return { ours: details.length, details };
  },
});

/**
 * `measure` is a function in each row, so no browser or server starts until a row is chosen.
 * Whichever row of a group runs first pays for the recording, and the others read their part of
 * it.
 */
export const pageRows: Row[] = [
  {
    path: "first scripts, compressed",
    tool: "",
    unit: "kB",
    aim: { atMost: 230 },
    measure: async () => ({ ours: (await firstLoad()).js }),
  },
  {
    path: "first styles, compressed",
    tool: "",
    unit: "kB",
    aim: { atMost: 19 },
    measure: async () => ({ ours: (await firstLoad()).css }),
  },
  {
    path: "first projects on screen",
    tool: "the same files by curl",
    unit: "ms",
    aim: { more: 1_000 },
    measure: async () => (await firstLoad()).time,
  },
  count("changes in the page at rest", "changes"),
  count("files written by the server at rest", "written"),
  count("git started by the server at rest", "calls"),
  {
    path: `a key in the search, ${MANY_CARDS} cards`,
    tool: `the same with ${FEW_CARDS} cards`,
    unit: "ms",
    aim: { more: 50 },
    measure: async () => (await boards()).key,
  },
  {
    path: `a step of a drag, ${MANY_CARDS} cards`,
    tool: `the same with ${FEW_CARDS} cards`,
    unit: "ms",
    aim: { more: 50 },
    measure: async () => (await boards()).step,
  },
];
