import type { ChipFile } from "../../../common/cowork/chip-package.js";
import { isObject, parseJson } from "../../../common/json.js";
import { type ChipText, chipPath } from "./chip-text.js";

/** A typed text that a newer one took the place of. */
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
 * Brings a newer version into the editor. What it didn't change keeps what was typed since `base`; where both changed,
 * the newer text comes in and the typed one is set aside. The registry has no newer label, group or description of a
 * draft, so these stay.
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

/** The registry gives the input back in a form of its own. */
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
    // Of two files with one path, the second is nobody's but the author's.
    const isOwn = !path || typed.findIndex((other) => chipPath(other.path) === path) !== at;
    const before = contentIn(base, path);
    const now = contentIn(newer, path);
    if (isOwn || now === before) return [file];
    if (file.content !== before && file.content !== now) setAside.push({ path, text: file.content });
    return now === undefined ? [] : [{ path: file.path, content: now }];
  });
  const paths = new Set(kept.map(({ path }) => chipPath(path)));
  const added = newer.filter(
    // One that the author removed stays away, unless the newer version has another text in it.
    ({ path, content }) => !paths.has(chipPath(path)) && contentIn(base, chipPath(path)) !== content,
  );
  return { merged: [...kept, ...added], setAside };
}
