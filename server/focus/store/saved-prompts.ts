import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { join, posix, win32 } from "node:path";
import {
  type FocusInjection,
  type FocusSession,
  MAX_SAVED_PROMPTS,
} from "../../../common/records/focus-session.js";
import { logFailure } from "../../lib/log.js";
import { getFocusAssetsDir } from "../../store/paths.js";

export type SavedPromptFields = Pick<FocusInjection, "name"> &
  Partial<Pick<FocusInjection, "description" | "body" | "images">>;

export function addInjection(session: FocusSession, fields: SavedPromptFields, now: string): void {
  if (session.injections.length >= MAX_SAVED_PROMPTS)
    throw new Error(`Saved Prompts is full (${MAX_SAVED_PROMPTS} max)`);
  const { name, description = "", body = "", images = [] } = fields;
  session.injections.push({ id: randomUUID(), name, description, body, images, createdAt: now });
}

/** Deletes images that no saved prompt uses any more. */
export async function pruneAssets(
  id: string,
  names: readonly string[],
  injections: readonly FocusInjection[],
): Promise<void> {
  const used = new Set(injections.flatMap(({ images }) => images.map(comparableName)));
  for (const name of names.map(lastPart)) {
    if (name === "" || name === "." || name === ".." || used.has(comparableName(name))) continue;
    await rm(join(getFocusAssetsDir(id), name), { force: true }).catch((error: unknown) =>
      logFailure("focus", `failed to prune asset ${name}`, error),
    );
  }
}

function lastPart(name: string): string {
  return posix.basename(win32.basename(name));
}

/**
 * Returns the same text for names that some file systems treat as equal, because they differ only in case or in the
 * encoding of accents.
 */
function comparableName(name: string): string {
  return lastPart(name).normalize("NFC").toLowerCase();
}
