/*
 * Fetches robots.txt and decides if it keeps all crawlers away from the whole site. The status
 * decides first, and the text is parsed only after a 200. The parser goes through the lines in
 * order and remembers if the current group of agents includes "*".
 */
import { threadSlices } from "../../../agents/git/thread-time.js";
import { describeFetch } from "../guarded-fetch.js";
import { fetchOnSite } from "../site-scope.js";
import { fail, type LaunchCheck, ok } from "./check-line.js";

const LINE = /[^\r\n]+/g;
/** Matches a field and its value, without the comment that may follow on the same line. */
const FIELD = /^\s*([a-z-]+)\s*:([^#]*)/i;

export const checkRobots: LaunchCheck = async ({ net, scope }) => {
  const url = `${scope.origin}/robots.txt`;
  const answer = await fetchOnSite(net, scope, url, { body: true });
  const { status, body } = answer;
  if (status >= 400 && status < 500)
    return [ok("robots", `${url} ${describeFetch(answer)}: nothing is blocked.`)];
  // This also covers status 0, and a redirect that leaves the site or leads to another redirect.
  if (status !== 200) {
    const meaning = "search engines treat that as blocking the whole site";
    return [fail("robots", `${url} ${describeFetch(answer)}; ${meaning}.`)];
  }
  if (await robotsBlocksEverything(body))
    return [fail("robots", `${url} blocks / for every crawler (User-agent: * Disallow: /).`)];
  return [ok("robots", `${url} does not block /.`)];
};

export async function robotsBlocksEverything(text: string): Promise<boolean> {
  const slice = threadSlices();
  let isForAll = false;
  let isNamingAgents = false;
  for (const [line] of text.matchAll(LINE)) {
    if (slice.isOver()) await slice.next();
    const found = FIELD.exec(line);
    // Lines without a field, such as comments, leave the state as it is, so they don't split a
    // group of agents.
    if (!found) continue;
    const [, field = "", value = ""] = found;
    const isAgent = field.toLowerCase() === "user-agent";
    // Agent lines in a row form one group. For "User-agent: *", "User-agent: a", "Disallow: /",
    // the second line keeps the true of the first, and the third returns true. After a rule, the
    // next agent line starts afresh.
    if (isAgent) isForAll = (isNamingAgents && isForAll) || value.trim() === "*";
    else if (field.toLowerCase() === "disallow" && value.trim() === "/" && isForAll) return true;
    isNamingAgents = isAgent;
  }
  return false;
}
