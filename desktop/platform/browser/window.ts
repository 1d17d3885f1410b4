import { errorMessage } from "../../../server/lib/log.js";
import { wait } from "../../../server/lib/wait.js";
import type { Bridge, DesktopWindow, WindowOptions } from "../types.js";
import type { Browser, Tab } from "./browser.js";
import { type Overlay, showOverlay } from "./overlay.js";
import { originOf, prepareTab, settlePermissions, stayWithin } from "./tab-guards.js";
import {
  type Bounds,
  boundsOf,
  keepPosition,
  middleOf,
  type PositionFile,
  screenOf,
  setBounds,
} from "./window-position.js";

export interface BrowserWindow extends DesktopWindow {
  tab(): Tab;
  closed: Promise<void>;
  bounds(): Promise<Bounds>;
  /** Shows an overlay on the page. See `showOverlay`. */
  show(overlay: Overlay): Promise<number | null>;
  minimize(): Promise<void>;
}

export interface BrowserWindowOptions extends WindowOptions {
  browser: Browser;
  bridge?: Bridge;
  /** With a file, the window opens where it was closed last time. */
  position: { left: number; top: number } | "middle" | PositionFile;
  onMenuKey?(): void;
  /**
   * Whether the window opens again after the browser has crashed. True for the application's windows, not for message
   * boxes.
   */
  returns?: boolean;
  log(line: string): void;
}

const LOAD_LIMIT_MS = 30_000;
/** How long to wait for a window to close, because it never closes if its page hangs. */
const CLOSE_LIMIT_MS = 2_000;
const CRASH_PAUSE_MS = 60_000;

export async function openBrowserWindow(options: BrowserWindowOptions): Promise<BrowserWindow> {
  const { browser, width, height, position, log } = options;
  let tab: Tab;
  let address = "";
  let lastCrash = Number.NEGATIVE_INFINITY;
  let isAsking = false;
  let isUnasked = false;
  let hasStayed: () => void = () => undefined;
  /** Ends the pause after a crash. */
  let wake: () => void = () => undefined;
  let isOver = false;

  async function open(): Promise<void> {
    const opened = await browser.openTab({ width, height });
    tab = opened;
    opened.listen(({ method, params }) => {
      if (method === "Page.javascriptDialogOpening" && params.type === "beforeunload") {
        isAsking = true;
        if (isUnasked) leaveAnyway();
      } else if (method === "Page.javascriptDialogClosed" && isAsking) {
        isAsking = false;
        if (params.result === false) hasStayed();
        hasStayed = () => undefined;
      }
    });
    await makeReady(opened).catch(unlessClosed);
  }

  async function makeReady(opened: Tab): Promise<void> {
    await prepareTab(opened, options);
    await stayWithin(opened, () => originOf(address), log);
    if (position !== "middle" && "read" in position) return keepPosition(opened, position, options);
    // Set the size too, because the browser gives a second window the size of the first.
    const bounds =
      position === "middle" ? middleOf(await screenOf(opened), options) : { width, height, ...position };
    await setBounds(opened, bounds).catch(() => undefined);
  }

  /** Throws the error, unless it only occurred because the user closed the window. */
  async function unlessClosed(error: unknown): Promise<void> {
    if (!(await Promise.race([tab.closed, wait(CLOSE_LIMIT_MS, { unref: true })]))) throw error;
  }

  function leaveAnyway(): void {
    void tab.send("Page.handleJavaScriptDialog", { accept: true }).catch(() => undefined);
  }

  async function load(url: string): Promise<void> {
    address = url;
    const errorText = await show(url).catch(unlessClosed);
    if (errorText) throw new Error(`The window could not load ${url}: ${errorText}`);
  }

  /** Loads a page. Returns the browser's error message, or an empty string if there is none. */
  async function show(url: string): Promise<string> {
    if (/^https?:/.test(url)) await settlePermissions(tab, originOf(url));
    const loaded = new Promise<void>((resolve) => {
      tab.listen(({ method }) => {
        if (method === "Page.loadEventFired") resolve();
      });
    });
    const { errorText } = await tab.send("Page.navigate", { url });
    if (errorText) return String(errorText);
    await Promise.race([loaded, tab.closed, wait(LOAD_LIMIT_MS, { unref: true })]);
    // Otherwise Alt-Left leads back to the empty page.
    if (!tab.isClosed()) await tab.send("Page.resetNavigationHistory").catch(() => undefined);
    return "";
  }

  /**
   * Resolves when the window has closed for good. After a crash of the browser, opens the window again. Otherwise the
   * application would quit and end the agents of the server in this process.
   */
  async function follow(): Promise<void> {
    while ((await tab.closed) === "crashed" && options.returns && address) {
      const restMs = lastCrash + CRASH_PAUSE_MS - Date.now();
      log("the window's browser crashed; it is opened again");
      if (restMs > 0) {
        const awake = new Promise<void>((resolve) => {
          wake = resolve;
        });
        await Promise.race([awake, wait(restMs)]);
      }
      if (isOver) return;
      lastCrash = Date.now();
      try {
        await open();
        await load(address);
      } catch (error) {
        log(`the window could not be opened again: ${errorMessage(error)}`);
        return;
      }
    }
  }

  await open();
  return {
    tab: () => tab,
    closed: follow(),
    load,
    minimize: () => setBounds(tab, { windowState: "minimized" }),
    show: (overlay) => showOverlay(tab, overlay),
    bounds: () => boundsOf(tab),
    async bringToFront() {
      if (tab.isClosed()) return wake();
      if ((await boundsOf(tab)).state === "minimized") await setBounds(tab, { windowState: "normal" });
      await tab.send("Page.bringToFront");
    },
    async close({ isUnasked: mayNotAsk = false } = {}) {
      if (tab.isClosed()) {
        isOver = true;
        wake();
        return true;
      }
      isUnasked ||= mayNotAsk;
      const tellOthers = hasStayed;
      const stayed = new Promise<false>((resolve) => {
        hasStayed = () => {
          tellOthers();
          resolve(false);
        };
      });
      const closed = tab.closed.then(() => true);
      if (isAsking && isUnasked) leaveAnyway();
      void tab.send("Page.close").catch(() => undefined);
      const answer = await Promise.race([closed, stayed, wait(CLOSE_LIMIT_MS, { unref: true })]);
      if (answer !== undefined) return answer;
      if (isAsking) return Promise.race([closed, stayed]);
      await browser.end();
      return true;
    },
  };
}
