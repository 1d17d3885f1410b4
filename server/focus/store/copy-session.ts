/*
 * Makes the two halves of a duplicate: a new record in memory, and the image files on disk. Saved
 * prompts refer to images by file name, and the copied record keeps these names, so the files must
 * keep theirs too.
 */
import { randomUUID } from "node:crypto";
import { copyFile, readdir } from "node:fs/promises";
import { join } from "node:path";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { isMissing } from "../../lib/file-error.js";
import { ensureDir } from "../../store/json-file.js";
import { getFocusAssetsDir } from "../../store/paths.js";

/** Returns a new session with the setup and material of another one, but without its history. */
export function copyOf(source: FocusSession, id: string, name: string, now: string): FocusSession {
  const { sharedTemplateId: _, claudeSessionId: __, cardLink: ___, ...kept } = source;
  // The spread comes first so that the new id and time win over the old ones.
  const renewed = <T extends { id: string; createdAt: string }>(member: T): T => ({
    ...member,
    id: randomUUID(),
    createdAt: now,
  });
  return {
    ...kept,
    id,
    name,
    createdAt: now,
    updatedAt: now,
    saved: false,
    isTemplate: false,
    lastSpawnedAt: null,
    activeTimeEntryId: null,
    timerPaused: false,
    earlierConversations: [],
    children: [],
    timeEntries: [],
    timeSent: undefined,
    timeTask: undefined,
    reviewComments: [],
    injections: source.injections.map(({ isGiven: _, ...prompt }) => renewed(prompt)),
    bookmarks: source.bookmarks.map(renewed),
    clips: source.clips.map(renewed),
    notes: source.notes.map((note) => ({ ...renewed(note), items: note.items.map(renewed) })),
  };
}

/** Copies the images of saved prompts. Doesn't copy the files that the user attached. */
export async function copyAssets(fromId: string, toId: string): Promise<void> {
  const from = getFocusAssetsDir(fromId);
  // A session may have no assets folder at all, which means there is nothing to copy. Other errors
  // are passed on.
  const entries = await readdir(from, { withFileTypes: true }).catch((error: unknown) => {
    if (isMissing(error)) return null;
    throw error;
  });
  if (!entries) return;
  const to = getFocusAssetsDir(toId);
  await ensureDir(to);
  // The listing isn't recursive, and subfolders are filtered out. That is what leaves out the
  // attached files, which lie in `files`.
  for (const { name } of entries.filter((entry) => entry.isFile()))
    await copyFile(join(from, name), join(to, name));
}
