import { readFileSync, writeFileSync } from "node:fs";
import { isObject, parseJson } from "../../../common/json.js";
import type { Tab } from "./browser.js";
import { OWN_WORLD, POSITION_CALL, WATCH_POSITION } from "./page-scripts.js";

export interface Bounds {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The size and position in which a window was closed. */
export interface WindowPosition extends Bounds {
  isMaximized: boolean;
}

/**
 * Saves a window's position for the next start. The browser can't do that, because it remembers positions by address,
 * and ours is new each time.
 */
export interface PositionFile {
  read(): WindowPosition | null;
  write(windowPosition: WindowPosition): void;
}

export function positionFile(path: string): PositionFile {
  return {
    read() {
      try {
        return parsePosition(parseJson(readFileSync(path, "utf8")));
      } catch {
        return null;
      }
    },
    // Synchronous, because the process may be about to end.
    write(windowPosition) {
      try {
        writeFileSync(path, `${JSON.stringify(windowPosition)}\n`, { mode: 0o600 });
      } catch {
        // The next window then just opens in another position.
      }
    },
  };
}

function parsePosition(value: unknown): WindowPosition | null {
  if (!isObject(value)) return null;
  const numbers = [value.left, value.top, value.width, value.height].map(Number);
  const [left = 0, top = 0, width = 0, height = 0] = numbers;
  if (!numbers.every(Number.isFinite) || width <= 0 || height <= 0) return null;
  return { left, top, width, height, isMaximized: value.isMaximized === true };
}

/** This much of a window must be visible, so that the user can move it. */
const GRIP = 48;
/** Room for the title bar and the borders that the system may draw around the browser's window. */
const FRAME = 48;
/** The space to leave above a window for its title bar, which the browser doesn't count as part of the window. */
const TITLE_BAR = 32;

/**
 * Returns where to show a window. Moves it to the middle if too little of it would be visible, and maximizes it if it
 * is larger than the screen.
 */
export function fitInto(screen: Bounds, windowPosition: WindowPosition): WindowPosition {
  const right = screen.left + screen.width;
  const bottom = screen.top + screen.height;
  const { left, top, width, height, isMaximized } = windowPosition;
  const isTooLarge = width > screen.width || height > screen.height;
  const isSeen =
    left + width >= screen.left + GRIP && left <= right - GRIP && top >= screen.top && top <= bottom - GRIP;
  if (isSeen && !isTooLarge) return windowPosition;
  return { ...middleOf(screen, windowPosition), isMaximized: isMaximized || isTooLarge };
}

type Size = Pick<Bounds, "width" | "height">;

/** Returns the bounds of a window slightly above the middle of the screen, with room for its frame. */
export function middleOf(screen: Bounds, size: Size): Bounds {
  const width = Math.min(size.width, screen.width - FRAME);
  const height = Math.min(size.height, screen.height - FRAME);
  return {
    left: Math.round(screen.left + (screen.width - width) / 2),
    top: screen.top + Math.max(TITLE_BAR, Math.round((screen.height - height) / 3)),
    width,
    height,
  };
}

/** Returns the usable area of the page's screen. */
export async function screenOf(tab: Tab): Promise<Bounds> {
  const expression = "[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]";
  const { result } = await tab.send("Runtime.evaluate", { expression, returnByValue: true });
  const values = isObject(result) && Array.isArray(result.value) ? result.value.map(Number) : [];
  const [left = 0, top = 0, width = Number.POSITIVE_INFINITY, height = Number.POSITIVE_INFINITY] = values;
  return { left, top, width, height };
}

export async function boundsOf(tab: Tab): Promise<WindowPosition & { state: string }> {
  const { bounds } = await tab.send("Browser.getWindowForTarget");
  const { windowState, ...position } = isObject(bounds) ? bounds : {};
  const state = String(windowState);
  const numberOf = (key: string) => Number(Object(position)[key]) || 0;
  return {
    left: numberOf("left"),
    top: numberOf("top"),
    width: numberOf("width"),
    height: numberOf("height"),
    isMaximized: state === "maximized",
    state,
  };
}

export async function setBounds(tab: Tab, bounds: Partial<Bounds> | { windowState: string }): Promise<void> {
  const { windowId } = await tab.send("Browser.getWindowForTarget");
  await tab.send("Browser.setWindowBounds", { windowId, bounds });
}

/** Puts a window where it was closed last time, and saves where it is closed next time. */
export async function keepPosition(tab: Tab, file: PositionFile, size: Size): Promise<void> {
  const kept = file.read();
  const screen = await screenOf(tab);
  const first = middleOf(screen, size);
  let windowPosition = kept ?? {
    ...first,
    isMaximized: first.width < size.width || first.height < size.height,
  };
  await setBounds(tab, boundsIn(windowPosition));
  if (kept) {
    // Fit the window to its screen after moving it there, because only then does the page report the right screen.
    windowPosition = fitInto(await screenOf(tab), kept);
    if (windowPosition !== kept) await setBounds(tab, boundsIn(windowPosition));
  }
  if (windowPosition.isMaximized) await setBounds(tab, { windowState: "maximized" });

  let state = windowPosition.isMaximized ? "maximized" : "normal";
  const check = async () => {
    const now = await boundsOf(tab);
    if (now.state === "minimized") return;
    ({ state } = now);
    windowPosition = {
      ...(state === "normal" ? boundsIn(now) : windowPosition),
      isMaximized: now.isMaximized,
    };
  };
  tab.listen(({ method, params }) => {
    if (method !== "Runtime.bindingCalled" || params.name !== POSITION_CALL) return;
    // After a change of size, ask the window for its bounds. A closing window no longer answers, so its page reports
    // the position.
    const left = parsePosition(parseJson(String(params.payload)));
    if (!left) void check().catch(() => undefined);
    else file.write({ ...windowPosition, ...(state === "normal" && boundsIn(left)) });
  });
  await tab.send("Runtime.addBinding", { name: POSITION_CALL, executionContextName: OWN_WORLD });
  await tab.send("Page.addScriptToEvaluateOnNewDocument", { source: WATCH_POSITION, worldName: OWN_WORLD });
}

const boundsIn = ({ left, top, width, height }: Bounds): Bounds => ({ left, top, width, height });
