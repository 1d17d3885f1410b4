import { isObject } from "../json.js";
import type { ChipDraft, ChipFile } from "./chip-package.js";

/** A version as the registry has it. */
export interface StoredDraft {
  mine?: boolean;
  reviewHash: string;
  tools?: readonly string[] | null;
  dependsOn?: readonly { id: string }[] | null;
  sampleSummary?: string | null;
  sampleInput?: Record<string, unknown> | null;
}

/**
 * Whether a save whose answer never came went through: the registry has a new version of the viewer's own, and it holds
 * what was sent. The label counts for nothing, since the registry keeps its own for a chip that it knew.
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

/** Compares values of JSON. A database gives an object's members back in an order of its own. */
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
