/*
 * Tries the known sitemap paths in order and passes at the first that returns 200, directly or
 * after one 301 on the same host. The content isn't looked at.
 */
import { describeFetch } from "../guarded-fetch.js";
import { SITEMAP_PATHS } from "../sitemaps.js";
import { fail, type LaunchCheck, ok } from "./check-line.js";

export const checkSitemap: LaunchCheck = async ({ net, scope: { origin } }) => {
  const urls = SITEMAP_PATHS.map((path) => `${origin}${path}`);
  const notes: string[] = [];
  for (const url of urls) {
    const answer = await net.fetch(url);
    const { status, location } = answer;
    if (status === 200) return [ok("sitemap", `${url} returns 200.`)];
    if (status !== 301 || location === null || new URL(location).host !== new URL(url).host) {
      notes.push(`${url} ${describeFetch(answer)}`);
      continue;
    }
    const second = await net.fetch(location);
    if (second.status === 200) return [ok("sitemap", `${url} 301 to ${location}, which returns 200.`)];
    // Keep the reason for each path, because the failure line lists them all.
    notes.push(`${url} ${describeFetch(answer)} to ${location}, which ${describeFetch(second)}`);
  }
  return [fail("sitemap", `${urls.join(", ")} do not return 200: ${notes.join("; ")}.`)];
};
