import { wait } from "../../server/lib/wait.js";
import { type Browser, createBrowser, NoWindowError } from "./browser/browser.js";
import type { Overlay } from "./browser/overlay.js";
import { prepareProfile } from "./browser/prepare-profile.js";
import { type BrowserWindow, type BrowserWindowOptions, openBrowserWindow } from "./browser/window.js";
import type { PositionFile } from "./browser/window-position.js";
import { BOX_WIDTH, boxHeight, buttonCall, messageBoxHtml, messageOverlay } from "./message-box.js";
import { dataUrl } from "./own-page.js";
import type { AppMenu, Platform, Updater, WindowOptions } from "./types.js";
import { createWindowMenu } from "./window-menu.js";

export interface PlatformOptions {
  /** Null if this machine has no browser that we can use. */
  executable: string | null;
  profileDir: string;
  /** Returns the ports where the application's pages may be served. Called when the browser starts. */
  getPorts(): Promise<readonly number[]>;
  /** Stores where the application's window was closed last time. */
  positionFile: PositionFile;
  updater: Updater & { putInPlace(): void };
  endProcess(code: number): void;
  log(line: string): void;
}

const SHOW_AGAIN_MS = 1_000;

const NO_BROWSER =
  "Plenara needs Chrome or Chromium to open its window, and found neither. Install one, or name it in PLENARA_BROWSER.";

/** Creates the application's windows, message boxes and menu, which this machine's browser draws. */
export function createPlatform(options: PlatformOptions): Platform {
  const { executable, profileDir, getPorts, positionFile, updater, endProcess, log } = options;
  const windows = new Set<BrowserWindow>();
  /** The windows of message boxes, which close together with the application's window. */
  const boxes = new Set<BrowserWindow>();
  /**
   * Resolves when the newest window has opened or failed. `closeWindows` waits for this, because that window must close
   * as well.
   */
  let opening: Promise<unknown> = Promise.resolve();
  let browser: Promise<Browser> | null = null;
  let menus: readonly AppMenu[] | null = null;
  let allClosed: () => void = () => undefined;
  let quit: () => void = () => undefined;
  const menu = createWindowMenu({ quit: () => quit() });

  async function startBrowser(): Promise<Browser> {
    if (!executable) throw new NoWindowError(NO_BROWSER);
    await prepareProfile(profileDir);
    return createBrowser({ executable, profileDir, ports: await getPorts() });
  }

  async function open(more: Omit<BrowserWindowOptions, "browser" | "log">): Promise<BrowserWindow> {
    browser ??= startBrowser();
    return openBrowserWindow({ browser: await browser, log, ...more });
  }

  async function openMain(windowOptions: WindowOptions): Promise<BrowserWindow> {
    const window = await open({
      ...windowOptions,
      // A window with a bridge, such as the sign-in, is small and opens in the middle.
      position: windowOptions.bridge ? "middle" : positionFile,
      returns: true,
      onMenuKey: () => menus && menu.show(menus, window),
    });
    windows.add(window);
    void window.closed.then(() => hasClosed(window));
    return window;
  }

  async function openBeside(more: Omit<BrowserWindowOptions, "browser" | "log">): Promise<BrowserWindow> {
    const window = await open(more);
    boxes.add(window);
    void window.closed.then(() => boxes.delete(window));
    return window;
  }

  async function closeBeside(): Promise<void> {
    await Promise.all([...boxes].map((window) => window.close({ isUnasked: true })));
  }

  async function hasClosed(window: BrowserWindow): Promise<void> {
    windows.delete(window);
    await closeBeside();
    if (windows.size === 0) allClosed();
  }

  /**
   * Shows an overlay on a window, and shows it again if the page was reloaded. Returns the index of the pressed button.
   * Null if the user closed the overlay or the window.
   */
  async function showWithin(window: BrowserWindow, overlay: Overlay): Promise<number | null> {
    while (windows.has(window)) {
      const answer = await window.show(overlay).catch(() => undefined);
      if (answer !== undefined) return answer;
      await wait(SHOW_AGAIN_MS, { unref: true });
    }
    return null;
  }

  return {
    updater,
    hasWindows: () => windows.size > 0,
    onAllWindowsClosed(listener) {
      allClosed = listener;
    },
    onQuit(listener) {
      quit = listener;
    },
    setMenu(next) {
      menus = next;
    },

    openWindow(windowOptions) {
      const opened = openMain(windowOptions);
      opening = opened.catch(() => undefined);
      return opened;
    },

    async bringToFront() {
      for (const window of [...windows, ...boxes]) await window.bringToFront().catch(() => undefined);
    },

    async closeWindows(how) {
      await opening;
      for (const window of windows) if (!(await window.close(how))) return false;
      await closeBeside();
      return true;
    },

    async showBox(box, over = null) {
      const window = [...windows].find((window) => window === over);
      if (window && box.isUnasked) return (await showWithin(window, messageOverlay(box))) ?? box.dismissed;
      const size = { width: BOX_WIDTH, height: boxHeight(box) };
      const position = await placeOver(window, size);
      let answer: (button: number) => void = () => undefined;
      const answered = new Promise<number>((resolve) => {
        answer = resolve;
      });
      const calls = Object.fromEntries(
        box.buttons.map((_, index) => [buttonCall(index), async () => answer(index)]),
      );
      const own = await openBeside({ ...size, position, bridge: { name: "box", calls } });
      await own.load(dataUrl(messageBoxHtml(box)));
      const button = await Promise.race([answered, own.closed.then(() => box.dismissed)]);
      await own.close({ isUnasked: true });
      return button;
    },

    exit(code) {
      if (code === 0) updater.putInPlace();
      endProcess(code);
    },
  };

  async function placeOver(window: BrowserWindow | undefined, size: { width: number; height: number }) {
    const { width, height } = size;
    const bounds = await window?.bounds().catch(() => null);
    if (!bounds) return "middle" as const;
    return {
      left: Math.round(bounds.left + (bounds.width - width) / 2),
      top: Math.round(bounds.top + Math.max(0, (bounds.height - height) / 3)),
    };
  }
}
