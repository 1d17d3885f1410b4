import { csvText } from "../../../../common/csv.js";
import { hostOf, siteAddress } from "./normalise-url.js";
import { poolRules, readMapFile } from "./read-map.js";
import { type MapFile, takesPart } from "./rule.js";

export interface ScriptMap {
  csv: string;
  rules: number;
  /** Where the destinations that are only paths lie; absent when nothing names a host. */
  site?: string;
  hasPaths: boolean;
}

/** The rules of all files as the scripts read them. */
export function scriptMap(files: readonly MapFile[], siteUrl?: string, withPatterns = false): ScriptMap {
  const site = siteAddress(siteUrl);
  const read = files.map((file) => readMapFile(file, site));
  const pool = poolRules(read.map(({ redirects }) => redirects));
  const rules = pool.filter((rule) => {
    if (takesPart(rule)) return true;
    // Where a pattern leads can only be asked for when it leads all to one place.
    return withPatterns && !rule.isOff && !rule.isVariable && !rule.destination.includes("$");
  });
  const host = read.find(({ siteHost }) => siteHost !== null)?.siteHost ?? null;
  // Typed with its "www." or a port it is more exact, but people also type the domain that a site has moved to.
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
