import {
  collectDependencyFacts,
  type DependencyFacts,
  findInstalledVersion,
  type MergedFact,
  normaliseDocName,
} from "./dependency-facts.js";
import { keywordVersionPrefix, versionsAgree } from "./version-numbers.js";

export interface DocKeywordProposal {
  kind: "update" | "keep" | "stale" | "add";
  /** The current keyword. Null for a new one. */
  current: string | null;
  /** The keyword to store. */
  proposed: string;
  reason: string;
  defaultChecked: boolean;
}

/** Checks whether the documentation service knows a library. Null if it can't tell. */
export type DocLookup = (name: string) => Promise<boolean | null>;

/** Compares a project's documentation keywords with what its repository uses. */
export async function proposeDocKeywords(
  root: string,
  keywords: readonly string[],
  lookup: DocLookup,
): Promise<DocKeywordProposal[]> {
  const facts = await collectDependencyFacts(root);
  const matched = new Set<string>();
  const judged = await Promise.all(
    keywords.map((keyword) => {
      const { name, version } = splitKeywordVersion(keyword);
      const installed = findInstalledVersion(facts, name);
      if (!installed) return judgeUnused(keyword, name, lookup);
      matched.add(installed.key);
      return judgeInstalled(keyword, name, version, installed.fact);
    }),
  );
  return [...judged, ...newKeywords(facts, matched)];
}

/** Splits a keyword such as "react 18" into its name and version. */
export function splitKeywordVersion(keyword: string): { name: string; version: string | null } {
  const words = keyword.trim().split(/\s+/);
  const version = /^v?(\d+(?:\.\d+)*)$/i.exec(words.at(-1) ?? "")?.[1];
  if (words.length < 2 || version === undefined) return { name: keyword.trim(), version: null };
  return { name: words.slice(0, -1).join(" "), version };
}

function judgeInstalled(
  keyword: string,
  name: string,
  version: string | null,
  fact: MergedFact,
): DocKeywordProposal {
  const sightings = fact.seen.flatMap((seen) => (seen.version ? [{ ...seen, version: seen.version }] : []));
  const reason = sightings.map((seen) => `${seen.source} has ${seen.version}`).join("; ");
  if (version && fact.version && !sightings.some((seen) => versionsAgree(seen.version, version))) {
    const precision = version.split(".").length;
    const proposed = `${name} ${fact.version.split(".").slice(0, precision).join(".")}`;
    return { kind: "update", current: keyword, proposed, reason, defaultChecked: true };
  }
  const disagree = new Set(sightings.map((seen) => seen.version)).size > 1;
  return keep(keyword, disagree ? reason : `In ${fact.source}`);
}

async function judgeUnused(keyword: string, name: string, lookup: DocLookup): Promise<DocKeywordProposal> {
  const isKnown = await lookup(normaliseDocName(name));
  if (isKnown === false) {
    return {
      kind: "stale",
      current: keyword,
      proposed: keyword,
      reason: "Not in the project's dependencies and the Docs Service can't find it",
      defaultChecked: false,
    };
  }
  const unused = "Not in the project's dependencies";
  return keep(keyword, isKnown ? `${unused}, but the Docs Service finds it` : unused);
}

function keep(keyword: string, reason: string): DocKeywordProposal {
  return { kind: "keep", current: keyword, proposed: keyword, reason, defaultChecked: true };
}

function newKeywords(facts: DependencyFacts, matched: ReadonlySet<string>): DocKeywordProposal[] {
  return [...facts]
    .filter(([key, fact]) => !matched.has(key) && !fact.matchOnly)
    .map(([, fact]) => fact)
    .sort((a, b) => Number(a.dev) - Number(b.dev) || a.name.localeCompare(b.name))
    .map(({ name, version, dev, source }) => ({
      kind: "add",
      current: null,
      proposed: version ? `${name} ${keywordVersionPrefix(version)}` : name,
      reason: `${dev ? "Dev dependency" : "Dependency"} in ${source}`,
      defaultChecked: false,
    }));
}
