import type { Page } from "playwright-core";
import { openPage, type PageOptions } from "../bench/index.js";

const MODE_KEY = "voxbury:appMode";
const TOUR_SEEN_KEY = "focus:tourSeen";

interface FocusPageOptions extends PageOptions {
  /** Somebody who has never seen Focus is welcomed first. */
  isFirstVisit?: boolean;
}

/** The program's Focus screen in a window of its own. */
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
