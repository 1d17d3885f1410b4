import { isObject } from "../json.js";
import type { ChipDraft, ChipFile } from "./chip-package.js";

/** A chip's version as the registry returns it. */
export interface StoredDraft {
  mine?: boolean;
  reviewHash: string;
  tools?: readonly string[] | null;
  dependsOn?: readonly { id: string }[] | null;
  sampleSummary?: string | null;
  sampleInput?: Record<string, unknown> | null;
}

/**
 * Whether a save succeeded although its response got lost: the registry has a new version by this user with the same
 * content. Ignores the label, because the registry keeps its own for a known chip.
 */
export function holdsDraft(stored: StoredDraft, files: readonly ChipFile[], draft: ChipDraft): boolean {
  const { sample } = draft;
  return (
    stored.mine === true &&
    stored.reviewHash !== draft.baseHash &&
    isSame(stored.tools ?? null, draft.tools ?? null) &&
    (stored.dependsOn?.[0]?.id ?? null) === (draft.dependsOn ?? null) &&
    (stored.sampleSummary || null) === (sample?.summary ?? null) &&
    (!sample || isSame(stored.sampleInput ?? {}, sample.input)) &&
    isSame(contents(files), contents(draft.files))
  );
}

const contents = (files: readonly ChipFile[]) =>
  Object.fromEntries(files.map(({ path, content }) => [path, content]));

/** Compares JSON values. Ignores the order of an object's keys, because a database may change it. */
function isSame(one: unknown, other: unknown): boolean {
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((entry, at) => isSame(entry, other[at]));
  }
  if (!isObject(one) || !isObject(other)) return one === other;
  const keys = Object.keys(one);
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => Object.hasOwn(other, key) && isSame(one[key], other[key]))
  );
}
