import type { Page } from "playwright-core";
import { openPage, type PageOptions } from "../bench/index.js";

const MODE_KEY = "voxbury:appMode";
const TOUR_SEEN_KEY = "focus:tourSeen";

interface FocusPageOptions extends PageOptions {
  /** Shows the welcome for users who have never seen Focus. */
  isFirstVisit?: boolean;
}

/** Opens the Focus screen in a new window. */
export async function openFocusPage(url: string, options: FocusPageOptions = {}): Promise<Page> {
  const { isFirstVisit = false, ...pageOptions } = options;
  const page = await openPage(url, { viewport: { width: 1440, height: 900 }, ...pageOptions });
  await page.evaluate(
    ([mode, seen, isFirst]) => {
      localStorage.setItem(mode, "focus");
      if (!isFirst) localStorage.setItem(seen, "1");
    },
    [MODE_KEY, TOUR_SEEN_KEY, isFirstVisit] as const,
  );
  await page.reload();
  return page;
}
