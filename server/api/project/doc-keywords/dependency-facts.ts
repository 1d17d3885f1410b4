import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { type DependencyFact, manifestFacts } from "./read-manifests.js";
import { compareVersionNumbers } from "./version-numbers.js";

/** A dependency of the whole repository. If several manifests declare it, the one with the highest version counts. */
export interface MergedFact extends DependencyFact {
  matchOnly: boolean;
  /** All declarations, in the order in which they were read. */
  seen: { version: string | null; source: string }[];
}

export type DependencyFacts = ReadonlyMap<string, MergedFact>;

/** Returns the dependencies of a repository and of the folders directly in it, by name in lower case. */
export async function collectDependencyFacts(root: string): Promise<DependencyFacts> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => null);
  const merged = new Map<string, MergedFact>();
  if (!entries) return merged;
  const names = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith(".") && entry.name !== "node_modules")
    .map((entry) => entry.name)
    .sort();
  const facts = await mapInParallel(["", ...names], FILES_AT_ONCE, (name) =>
    manifestFacts(root, join(root, name), name && `${name}/`),
  );
  for (const fact of facts.flat()) {
    const key = fact.name.toLowerCase();
    merged.set(key, mergeFact(merged.get(key), fact));
  }
  return merged;
}

function mergeFact(before: MergedFact | undefined, fact: DependencyFact): MergedFact {
  const { version, source, dev, matchOnly = false } = fact;
  const seen = [...(before?.seen ?? []), { version, source }];
  if (!before) return { ...fact, matchOnly, seen };
  const isNewer = compareVersionNumbers(version, before.version) > 0;
  return {
    ...(isNewer ? fact : before),
    dev: before.dev && dev,
    matchOnly: before.matchOnly && matchOnly,
    seen,
  };
}

/**
 * Finds the dependency that people mean by a name: "Vue.js" is `vue`, "Symfony" is `symfony/framework-bundle`. Null if
 * there is none.
 */
export function findInstalledVersion(
  facts: DependencyFacts,
  name: string,
): { key: string; fact: MergedFact } | null {
  const normalised = hyphenated(normaliseDocName(name));
  const bases = [...new Set([hyphenated(name.toLowerCase().trim()), normalised])].filter(Boolean);
  const inScope = normalised
    ? [...facts.keys()].filter((key) => key.startsWith(`@${normalised}/`)).sort()
    : [];
  const key = [...bases.flatMap(packageNames), ...inScope].find((candidate) => facts.has(candidate));
  const fact = key === undefined ? undefined : facts.get(key);
  return key !== undefined && fact ? { key, fact } : null;
}

function packageNames(base: string): string[] {
  return [
    base,
    `${base}css`,
    `${base}js`,
    `${base}.js`,
    `${base}-orm`,
    `${base}/framework`,
    `${base}/framework-bundle`,
    `${base}/${base}`,
    `@${base}/core`,
    `@${base}/server`,
    `@${base}/${base}`,
  ];
}

/** Returns the bare name of a library: "vue" for "Vue.js", "node" for "nodejs", "tailwind" for "Tailwind CSS". */
export function normaliseDocName(name: string): string {
  return name
    .toLowerCase()
    .trim()
    .replace(/\.js$|(?<=\w{3})js$/, "")
    .replace(/(?<![\s-])[\s-]+css$/, "")
    .trim();
}

function hyphenated(name: string): string {
  return name.replace(/\s+/g, "-");
}
