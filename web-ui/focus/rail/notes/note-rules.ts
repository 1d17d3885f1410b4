/*
 * Rules for the titles and the order of notes, checklist items and clips. The sorting functions
 * work on copies, so the arrays of the session stay unchanged.
 */
import type { FocusChecklistItem, FocusClip, FocusNote } from "../../../../common/records/focus-session.js";

const MAX_TITLE = 60;

type Dated = { createdAt: string };

/**
 * Compares the dates as strings, so they need a shared format in which text order is time order.
 */
const oldestFirst = (a: Dated, b: Dated) =>
  Number(a.createdAt > b.createdAt) - Number(a.createdAt < b.createdAt);

export function newestFirst<Item extends Dated>(items: readonly Item[]): Item[] {
  return [...items].sort((a, b) => oldestFirst(b, a));
}

export function noteTitle({ title, text }: Pick<FocusNote, "title" | "text">): string {
  if (title.trim()) return title;
  return text.split("\n")[0]?.trim() || "(untitled)";
}

export function clipTitle({ label, text }: Pick<FocusClip, "label" | "text">): string {
  if (label.trim()) return label;
  const line =
    text
      .split("\n")
      .find((each) => each.trim())
      ?.trim() ?? "";
  // A line of 60 characters stays whole. One of 61 keeps its first 60 and gets an ellipsis.
  return line.length > MAX_TITLE ? `${line.slice(0, MAX_TITLE)}…` : line;
}

/** Items that are not done come first. */
export function orderedItems(items: readonly FocusChecklistItem[]): FocusChecklistItem[] {
  return [...items].sort((a, b) => Number(a.done) - Number(b.done) || oldestFirst(a, b));
}

export function orderedClips(clips: readonly FocusClip[]): FocusClip[] {
  // Sorting is stable, so both the pinned clips and the others stay newest first among themselves.
  return newestFirst(clips).sort((a, b) => Number(b.pinned) - Number(a.pinned));
}
