import { randomUUID } from "node:crypto";
import {
  type FocusBookmark,
  type FocusClip,
  type FocusSession,
  MAX_BOOKMARKS,
  MAX_CLIPS,
} from "../../../common/records/focus-session.js";
import { findMember, removeMember } from "./find-member.js";

const BOOKMARK_TEXT_CHARS = 200;

/** Returns the part of a line that its bookmark stores. */
export const bookmarkText = (line: string) => line.trim().slice(0, BOOKMARK_TEXT_CHARS);

/** Clips that the user adds by hand are pinned, so that text copied by the agent doesn't replace them. */
export type NewClip = Pick<FocusClip, "label" | "text"> & Partial<Pick<FocusClip, "pinned">>;

/**
 * Adds a clip. If there are too many, removes the oldest one that isn't pinned, and throws if all are pinned. A text
 * that already exists only gets the new label and pin.
 */
export function addClip(session: FocusSession, { label, text, pinned = false }: NewClip, now: string): void {
  const known = session.clips.find((clip) => clip.text === text);
  if (known) {
    known.label = label.trim() ? label : known.label;
    known.pinned ||= pinned;
    return;
  }
  while (session.clips.length >= MAX_CLIPS) {
    const [oldest] = session.clips.filter((clip) => !clip.pinned).sort(byAge);
    if (!oldest) throw new Error(`All ${MAX_CLIPS} clips are pinned. Unpin one first.`);
    removeMember(session.clips, oldest.id);
  }
  session.clips.push({ id: randomUUID(), label, text, pinned, createdAt: now });
}

function byAge(a: FocusClip, b: FocusClip): number {
  if (a.createdAt === b.createdAt) return 0;
  return a.createdAt < b.createdAt ? -1 : 1;
}

export function updateClip(
  session: FocusSession,
  clipId: string,
  change: Partial<Pick<FocusClip, "label" | "text" | "pinned">>,
): void {
  const clip = findMember(session.clips, clipId, "Clip");
  clip.label = change.label ?? clip.label;
  clip.text = change.text ?? clip.text;
  clip.pinned = change.pinned ?? clip.pinned;
}

export function toggleBookmark(
  session: FocusSession,
  { path, line, text }: Pick<FocusBookmark, "path" | "line" | "text">,
  now: string,
): void {
  const there = session.bookmarks.find((bookmark) => bookmark.path === path && bookmark.line === line);
  if (there) {
    removeMember(session.bookmarks, there.id);
    return;
  }
  if (session.bookmarks.length >= MAX_BOOKMARKS) throw new Error(`Bookmarks are full (${MAX_BOOKMARKS} max)`);
  const kept = bookmarkText(text);
  session.bookmarks.push({ id: randomUUID(), path, line, text: kept, note: "", createdAt: now });
}
