import { errorMessage } from "../../lib/log.js";
import { findChrome } from "../../lib/process/find-chrome.js";
import type { PageLink } from "../wordpress/page-links.js";
import { type HeadlessBrowser, openHeadlessChrome } from "./headless-chrome.js";
import type { HeadingMark } from "./measure-headings.js";

/** A check of whether a site's pages show the design's headings. It is still running, or has a result. */
export type LiveCheck =
  | { state: "running"; startedAt: string }
  | {
      state: "pass" | "fail" | "skipped";
      pages: string[];
      findings: string[];
      /** Why the check was skipped. */
      reason?: string;
      checkedAt: string;
    };

export interface LiveCheckOptions {
  /** Stops the check, which then throws and has no result. */
  signal?: AbortSignal;
  now?: () => Date;
  chrome?: string | null;
  open?: (chrome: string) => Promise<HeadlessBrowser>;
}

/**
 * Checks whether each page of a site shows the headings of its page in the published design. The check is "skipped" if
 * Chrome can't be started.
 */
export async function runLiveCheck(
  links: readonly PageLink[],
  options: LiveCheckOptions = {},
): Promise<Exclude<LiveCheck, { state: "running" }>> {
  const { signal, now = () => new Date(), chrome = findChrome(), open = openHeadlessChrome } = options;
  const pages = links.map(({ name }) => name);
  const skipped = (reason: string) => {
    signal?.throwIfAborted();
    return { state: "skipped" as const, pages, findings: [], reason, checkedAt: now().toISOString() };
  };
  if (!chrome) return skipped("Chrome is not installed on this computer");
  let browser: HeadlessBrowser;
  try {
    browser = await open(chrome);
  } catch (error) {
    return skipped(errorMessage(error));
  }
  const close = () => void browser.close();
  signal?.addEventListener("abort", close, { once: true });
  try {
    const findings: string[] = [];
    for (const link of links) {
      signal?.throwIfAborted();
      findings.push(...(await findingsOf(link, browser)));
    }
    signal?.throwIfAborted();
    return { state: findings.length > 0 ? "fail" : "pass", pages, findings, checkedAt: now().toISOString() };
  } finally {
    signal?.removeEventListener("abort", close);
    await browser.close();
  }
}

async function findingsOf(
  { name, sourceUrl, liveUrl }: PageLink,
  { measure }: HeadlessBrowser,
): Promise<string[]> {
  let design: HeadingMark[];
  try {
    design = await measure(sourceUrl);
  } catch (error) {
    return [`${name}: the published design could not be read (${errorMessage(error)}).`];
  }
  try {
    return compareHeadings(design, await measure(liveUrl)).map((finding) => `${name}: ${finding}`);
  } catch (error) {
    return [`${name}: the live page could not be read (${errorMessage(error)}).`];
  }
}

/**
 * Describes the design's headings that are missing or hidden on the live page. The live page may have further headings.
 */
export function compareHeadings(design: readonly HeadingMark[], live: readonly HeadingMark[]): string[] {
  const visible = new Map(live.map((mark) => [mark.key, mark.visible]));
  return design.flatMap(({ key, visible: isMeant }) => {
    const title = `the heading "${textOf(key)}"`;
    if (!visible.has(key)) return [`${title} is missing on the live page.`];
    return isMeant && !visible.get(key) ? [`${title} is hidden on the live page.`] : [];
  });
}

function textOf(key: string): string {
  return key.replace(/^\S+ /, "").replace(/ #\d+$/, "");
}
