import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { ensureMode, replaceFile } from "../../../lib/atomic-write.js";
import { isMissing } from "../../../lib/file-error.js";
import { KeyedQueue } from "../../../lib/keyed-queue.js";
import { logWarning } from "../../../lib/log.js";
import { getProjectDir } from "../../../store/paths.js";
import type { ProjectSecrets } from "./records.js";
import { readProjectSecrets } from "./store.js";

/** A file that agents read. It's generated from the project's secrets at every session start. */
interface DerivedFile {
  name: string;
  /** The name of the generating function, for the log. */
  madeBy: string;
  /** Returns the file's content. Empty if the file should be deleted. */
  text(secrets: ProjectSecrets): string;
}

const queue = new KeyedQueue();

export function derivedFilePath(slug: string, { name }: DerivedFile): string {
  return join(getProjectDir(slug), name);
}

/**
 * Writes the file and returns its path. If there is no content, deletes the file and returns null. If the secrets can't
 * be read, throws and keeps the old file.
 */
export function regenerate(slug: string, file: DerivedFile): Promise<string | null> {
  const path = derivedFilePath(slug, file);
  return queue.run(path, async () => {
    const text = file.text(await readProjectSecrets(slug));
    if (!text) {
      await rm(path, { force: true }).catch(() => undefined);
      return null;
    }
    try {
      const current = await readFile(path, "utf8").catch(() => null);
      if (current === text) await ensureMode(path, 0o600).catch(() => undefined);
      else await replaceFile(path, text);
      return path;
    } catch (error) {
      if (!isMissing(error)) throw error;
      logWarning("secrets", `${file.madeBy} refused to create unknown project dir "${slug}"`);
      return null;
    }
  });
}
