import type { Page } from "playwright-core";

const AT_REST_MS = 2_000;

/** Waits until the page stops changing, then runs `happens`, and returns what the page redrew meanwhile. */
export async function recordRedraws(page: Page, happens: () => Promise<unknown>): Promise<string[]> {
  const seen = await page.evaluateHandle(async (atRestMs) => {
    const seen: string[] = [];
    let latest = performance.now();
    const observer = new MutationObserver((records) => {
      latest = performance.now();
      seen.push(...records.map(({ type, target }) => `${type} ${target.textContent?.slice(0, 40)}`));
    });
    observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
    while (performance.now() - latest < atRestMs) await new Promise((done) => setTimeout(done, 100));
    seen.length = 0;
    return seen;
  }, AT_REST_MS);
  await happens();
  // The page may take a moment to draw a new response.
  await page.waitForTimeout(500);
  return seen.jsonValue();
}
