import { csvText } from "../../../../common/csv.js";
import { hostOf, siteAddress } from "./normalise-url.js";
import { poolRules, readMapFile } from "./read-map.js";
import { isComparable, type MapFile } from "./rule.js";

export interface ScriptMap {
  csv: string;
  rules: number;
  /** The site for destinations that are only paths. Absent if nothing names a host. */
  site?: string;
  hasPaths: boolean;
}

/** Returns the rules of all files as a table for the scripts. */
export function scriptMap(files: readonly MapFile[], siteUrl?: string, withPatterns = false): ScriptMap {
  const site = siteAddress(siteUrl);
  const read = files.map((file) => readMapFile(file, site));
  const pool = poolRules(read.map(({ redirects }) => redirects));
  const rules = pool.filter((rule) => {
    if (isComparable(rule)) return true;
    // The destination of a pattern can only be checked if it is the same for all pages.
    return withPatterns && !rule.isOff && !rule.isVariable && !rule.destination.includes("$");
  });
  const host = read.find(({ siteHost }) => siteHost !== null)?.siteHost ?? null;
  // Prefer the site that the user typed, because it may include "www." or a port. But its host must be the one that the
  // files name, because users also type the domain that a site has moved to.
  const where = host === null || (site && hostOf(site) === host) ? site : `https://${host}`;
  return {
    csv: csvText([
      ["source", "destination", "type"],
      ...rules.map(({ source, destination, code }) => [source, destination, String(code)]),
    ]),
    rules: rules.length,
    ...(where && { site: where }),
    hasPaths: rules.some(({ destination }) => destination.startsWith("/")),
  };
}
