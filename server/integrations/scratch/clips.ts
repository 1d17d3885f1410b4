import { randomUUID } from "node:crypto";
import { UNCHANGED } from "../../store/json-file.js";
import { clipList, type ScratchClip } from "./scratch-files.js";
import { assertScratchText } from "./scratch-text.js";

const MAX_CLIPS = 25;
const MAX_CLIP_CHARS = 262_144;

export function listClips(slug: string): Promise<ScratchClip[]> {
  return clipList.read(slug);
}

/**
 * Adds a text at the top. If the same text was copied before, its old clip is removed. The oldest clips beyond the
 * limit are dropped.
 */
export async function addClip(
  slug: string,
  { text, cardId, cardTitle }: Pick<ScratchClip, "text" | "cardId" | "cardTitle">,
): Promise<ScratchClip[]> {
  assertScratchText("Clip", text, MAX_CLIP_CHARS);
  const clip = { id: randomUUID(), text, cardId, cardTitle, createdAt: new Date().toISOString() };
  let kept: ScratchClip[] = [];
  await clipList.change(slug, (clips) => {
    kept = [clip, ...clips.filter((older) => older.text !== text)].slice(0, MAX_CLIPS);
    return kept;
  });
  return kept;
}

export function deleteClip(slug: string, id: string): Promise<void> {
  return clipList.change(slug, (clips) => {
    const rest = clips.filter((clip) => clip.id !== id);
    return rest.length === clips.length ? UNCHANGED : rest;
  });
}

export function clearClips(slug: string): Promise<void> {
  return clipList.change(slug, (clips) => (clips.length > 0 ? [] : UNCHANGED));
}
