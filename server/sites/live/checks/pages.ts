import { mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { FETCHES_AT_ONCE } from "../guarded-fetch.js";
import { fetchOnSite } from "../site-scope.js";
import { readSitemaps } from "../sitemaps.js";
import { type CheckLine, describeAnswer, fail, type LaunchCheck, MAX_URLS, note, ok } from "./check-line.js";
import { judgePage } from "./judge-page.js";

/** Checks that pages load nothing over http, and that search engines may show them. */
export const checkPages: LaunchCheck = async ({ net, scope }) => {
  const { domain, home } = scope;
  const { urls, offSite, unreadChildren } = await readSitemaps(net, scope);
  // The home page comes first, so the limit can't cut it off, and it is checked even if there is
  // no sitemap. The set drops it where a sitemap lists it again.
  const all = [...new Set([home, ...urls])];
  // Check each page as soon as it has loaded, because all of them together could fill the memory.
  const pages = await mapInParallel(all.slice(0, MAX_URLS), FETCHES_AT_ONCE, async (url) => {
    const answer = await fetchOnSite(net, scope, url, { body: true });
    const { insecure, noindex } = await judgePage(answer);
    const [first] = insecure;
    return {
      loads:
        first === undefined ? null : `${url} loads ${insecure.length} http:// resource(s), first ${first}.`,
      unread:
        answer.status === 200 ? null : `${url} ${describeAnswer(answer)}; the page could not be checked.`,
      hidden: noindex === null ? null : `${url} ${noindex}.`,
    };
  });
  const failures = (check: string, texts: (string | null)[]): CheckLine[] =>
    texts.flatMap((text) => (text === null ? [] : [fail(check, text)]));
  // A page that couldn't be read counts as a failure here, so the passing line below appears only
  // if all the checked pages returned 200.
  const mixed = [
    ...failures(
      "mixed-content",
      pages.map(({ loads }) => loads),
    ),
    ...failures(
      "mixed-content",
      pages.map(({ unread }) => unread),
    ),
  ];
  const hidden = failures(
    "noindex",
    pages.map(({ hidden: text }) => text),
  );
  // Unread pages fail under "mixed-content" and not under "noindex", so the passing "noindex" line
  // must leave them out of its count. With 10 pages of which one returned 500, it speaks of 9.
  const read = pages.filter(({ unread }) => unread === null).length;
  return [
    ...offSite.slice(0, MAX_URLS).map((url) => fail("sitemap", `${url} is not on ${domain}.`)),
    ...(mixed.length > 0 ? mixed : [ok("mixed-content", `${pages.length} pages load no http:// resources.`)]),
    ...(hidden.length > 0 ? hidden : [ok("noindex", `${read} pages allow indexing.`)]),
    ...note(offSite.length - MAX_URLS, `more sitemap addresses are not on ${domain}.`),
    ...note(all.length - MAX_URLS, `more sitemap pages were not checked (at most ${MAX_URLS}).`),
    ...note(unreadChildren, "more child sitemaps were not read."),
  ];
};
