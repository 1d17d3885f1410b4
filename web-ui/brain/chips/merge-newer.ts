import type { ChipFile } from "../../../common/cowork/chip-package.js";
import { isObject, parseJson } from "../../../common/json.js";
import { type ChipText, chipPath } from "./chip-text.js";

/**
 * A text that the user typed, but that is in no field any more, because a newer version replaced it or its file was
 * removed.
 */
export interface SetAside {
  /** The file's path; null for the sample request. */
  path: string | null;
  text: string;
}

export interface MergedText {
  text: ChipText;
  setAside: SetAside[];
}

/**
 * Merges a newer version into the editor's text. Parts that it didn't change keep what was typed since `base`. Where
 * both changed, the newer text is used and the typed one is set aside. The registry returns no newer label, group or
 * description of a draft, so these stay.
 */
export function mergeNewer(typed: ChipText, base: ChipText, newer: ChipText): MergedText {
  const files = mergeFiles(typed.files, base.files, newer.files);
  const { summary, input } = isSameSample(newer, base) ? typed : newer;
  const isReplaced = !isSameSample(typed, base) && !isSameSample(typed, { summary, input });
  const { tools, dependsOn } = newer;
  return {
    text: { ...typed, summary, input, tools, dependsOn, files: files.merged },
    setAside: isReplaced
      ? [...files.setAside, { path: null, text: `${typed.summary}\n\n${typed.input}` }]
      : files.setAside,
  };
}

type Sample = Pick<ChipText, "summary" | "input">;

/** Compares the input as JSON, because the registry formats it in its own way. */
function isSameSample(one: Sample, other: Sample): boolean {
  return one.summary.trim() === other.summary.trim() && plainInput(one.input) === plainInput(other.input);
}

function plainInput(text: string): string {
  const value = parseJson(text);
  return value === undefined ? text : JSON.stringify(value, (_, part) => sorted(part));
}

function sorted(value: unknown): unknown {
  if (!isObject(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}

function mergeFiles(typed: readonly ChipFile[], base: readonly ChipFile[], newer: readonly ChipFile[]) {
  const contentIn = (files: readonly ChipFile[], path: string) =>
    files.find((file) => chipPath(file.path) === path)?.content;
  const setAside: SetAside[] = [];
  const kept = typed.flatMap((file, at): ChipFile[] => {
    const path = chipPath(file.path);
    // Keep files without a path, and the second of two files with the same path, because the registry can't know them.
    const isOwn = !path || typed.findIndex((other) => chipPath(other.path) === path) !== at;
    const before = contentIn(base, path);
    const now = contentIn(newer, path);
    if (isOwn || now === before) return [file];
    if (file.content !== before && file.content !== now) setAside.push({ path, text: file.content });
    return now === undefined ? [] : [{ path: file.path, content: now }];
  });
  const paths = new Set(kept.map(({ path }) => chipPath(path)));
  const added = newer.filter(
    // A file that the author removed stays removed, unless the newer version has changed its text.
    ({ path, content }) => !paths.has(chipPath(path)) && contentIn(base, chipPath(path)) !== content,
  );
  return { merged: [...kept, ...added], setAside };
}
