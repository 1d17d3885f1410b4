import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";
import { openPage, type PageOptions } from "../bench/index.js";

/** The errors that browsers report by themselves while the server isn't available. */
export const LOST_SERVER = [/WebSocket connection to/, /net::ERR_/];

/** Opens the page. Its terminals are rendered as text, so that a test can read them. */
export async function openReadable(url: string, options: PageOptions = {}): Promise<Page> {
  const page = await openPage("about:blank", { viewport: { width: 1100, height: 900 }, ...options });
  await page.addInitScript(() => {
    const getContext = HTMLCanvasElement.prototype.getContext;
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, ...args: unknown[]) {
      return args[0] === "webgl2" ? null : Reflect.apply(getContext, this, args);
    };
  });
  await page.goto(url);
  return page;
}

export async function openBoard(url: string, options: PageOptions = {}): Promise<Page> {
  const page = await openReadable(url, options);
  await openProject(page);
  return page;
}

export async function openProject(page: Page): Promise<void> {
  await page.getByText("Site", { exact: true }).first().click();
}

function terminalRows(view: Locator): Promise<string[]> {
  return view
    .locator(".xterm-rows > div")
    .evaluateAll((lines) =>
      lines.map((line) => (line.textContent ?? "").replaceAll("\u00a0", " ").trimEnd()),
    );
}

/** Returns a function that reads the text of the terminal in this view. */
export function terminalText(view: Locator): () => Promise<string> {
  return async () => (await terminalRows(view)).join("\n").trimEnd();
}

/** Returns functions that read and use the terminal in the bottom panel like a user. */
export function panelTerminal(page: Page) {
  const panel = page.getByRole("region", { name: "Terminals" });
  const rows = () => terminalRows(panel);
  const text = terminalText(panel);
  /** Waits until the browser has drawn the page. */
  const nextDrawing = () =>
    page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
  const scroll = async (notches: number) => {
    await panel.locator(".xterm-screen").hover();
    for (let left = Math.abs(notches); left > 0; left -= 1) {
      await page.mouse.wheel(0, Math.sign(notches) * 100);
    }
    await nextDrawing();
  };
  const turnPage = async (key: "PageUp" | "PageDown") => {
    await panel.locator("textarea").press(`Shift+${key}`);
    await nextDrawing();
  };
  return {
    panel,
    text,
    /** Turns the mouse wheel. A negative number scrolls up. */
    scroll,
    /** Opens a terminal's tab, and expands the panel. */
    open: (name: string | RegExp) => panel.getByRole("button", { name }).first().click(),
    shows: (wanted: string | RegExp) =>
      expect.poll(text, { timeout: 30_000 }).toEqual(expect.stringMatching(wanted)),
    /** Pastes a text or a file like the browser does. */
    paste: (content: { text?: string; file?: string }) =>
      panel.locator("textarea").evaluate((input, { text = "", file }) => {
        const clipboardData = new DataTransfer();
        if (text) clipboardData.setData("text/plain", text);
        if (file) clipboardData.items.add(new File(["picture"], file, { type: "image/png" }));
        input.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
      }, content),
    /** Scrolls back to the beginning, and returns all lines from there on. */
    async readAll(): Promise<string[]> {
      await scroll(-1);
      await expect.poll(text).not.toMatch(/for shortcuts|to navigate/);
      for (let before = ""; before !== (await text()); ) {
        before = await text();
        await turnPage("PageUp");
      }
      const lines = await rows();
      for (;;) {
        await turnPage("PageDown");
        const next = await rows();
        const overlap = next.findLastIndex((_, at) => isSame(lines.slice(-at - 1), next.slice(0, at + 1)));
        const added = next.slice(overlap + 1);
        if (added.length === 0) return lines;
        lines.push(...added);
      }
    },
  };
}

function isSame(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((line, at) => line === other[at]);
}
