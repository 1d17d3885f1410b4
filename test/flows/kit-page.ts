import { join, resolve } from "node:path";
import type { Page } from "playwright-core";
import { build } from "vite";
import { fileSandbox, type ServedPage, servePage } from "../bench/index.js";

const ROOT = resolve(import.meta.dirname, "../..");

/** Builds and serves the kit's own page, which isn't part of the program. */
export async function serveKitPage(): Promise<ServedPage> {
  const outDir = join(fileSandbox().tmpDir, "kit-page");
  await build({
    configFile: join(ROOT, "vite.config.ts"),
    logLevel: "error",
    build: { outDir, rolldownOptions: { input: join(ROOT, "web-ui/kit.html") } },
  });
  return servePage({}, outDir);
}

export interface FaintText {
  text: string;
  ratio: number;
  color: string;
}

/** An element that got the focus with Tab, as users see and hear it. */
export interface TabStop {
  /** The role and the name that the browser computes, for example "button Save". */
  name: string;
  hasRing: boolean;
}

/** Presses Tab from the top of the page until every element has had the focus. */
export async function walkByTab(page: Page, ring = "solid"): Promise<TabStop[]> {
  const session = await page.context().newCDPSession(page);
  const stops: TabStop[] = [];
  for (;;) {
    await page.keyboard.press("Tab");
    const { result } = await session.send("Runtime.evaluate", { expression: "document.activeElement" });
    const [isDone, hasRing] = await page.evaluate((ring) => {
      const focused = document.activeElement ?? document.body;
      const isSeen = focused.hasAttribute("data-seen") || focused === document.body;
      focused.setAttribute("data-seen", "");
      const holders = [focused, focused.parentElement, focused.closest("label")];
      const hasOutline = holders.some((element) => {
        const style = element && getComputedStyle(element);
        return style?.outlineStyle === ring && Number.parseFloat(style.outlineWidth) >= 2;
      });
      return [isSeen, hasOutline];
    }, ring);
    if (isDone) return stops;
    const { nodes } = await session.send("Accessibility.getPartialAXTree", {
      objectId: result.objectId,
      fetchRelatives: false,
    });
    stops.push({
      name: `${nodes[0]?.role?.value} ${nodes[0]?.name?.value ?? ""}`,
      hasRing: hasRing === true,
    });
  }
}

/** Slightly less than 4.5, because the canvas rounds colours and opacities to 256 steps. */
const MIN_RATIO = 4.45;

/** Returns all texts with a contrast below 4.5:1, except in disabled controls. */
export function findFaintTexts(page: Page): Promise<FaintText[]> {
  return page.evaluate((minRatio) => {
    // Finish the transitions, because colours fade when the palette changes.
    for (const animation of document.getAnimations()) {
      if (animation instanceof CSSTransition) animation.finish();
    }
    const canvas = document.createElement("canvas");
    canvas.width = 1;
    canvas.height = 1;
    const pen = canvas.getContext("2d", { willReadFrequently: true });
    if (!pen) throw new Error("No canvas.");
    // The browser itself blends the colours, because it understands all notations.
    const paint = (colors: string[]) => {
      for (const color of ["#fff", ...colors]) {
        pen.fillStyle = color;
        pen.fillRect(0, 0, 1, 1);
      }
      return [...pen.getImageData(0, 0, 1, 1).data].slice(0, 3);
    };
    const luminance = (color: number[]) => {
      const [r = 0, g = 0, b = 0] = color
        .map((part) => part / 255)
        .map((part) => (part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4));
      return 0.2126 * r + 0.7152 * g + 0.0722 * b;
    };
    const ratioOf = (one: number[], other: number[]) => {
      const [light = 0, dark = 0] = [luminance(one), luminance(other)].sort((a, b) => b - a);
      return (light + 0.05) / (dark + 0.05);
    };
    const isExempt = (element: Element) =>
      !element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) ||
      element.closest("option, :disabled, [aria-hidden='true'], label:has(:disabled)") !== null;

    const faint = new Map<string, FaintText>();
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode.textContent?.trim();
      const element = texts.currentNode.parentElement;
      if (!text || !element || isExempt(element)) continue;
      const behind: string[] = [];
      for (let part: Element | null = element; part; part = part.parentElement) {
        behind.unshift(getComputedStyle(part).backgroundColor);
      }
      const { color } = getComputedStyle(element);
      const ratio = ratioOf(paint([...behind, color]), paint(behind));
      if (ratio < minRatio) faint.set(`${text} ${color}`, { text: text.slice(0, 60), ratio, color });
    }
    return [...faint.values()];
  }, MIN_RATIO);
}
