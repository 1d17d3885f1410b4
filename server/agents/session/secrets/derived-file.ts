import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { ensureMode, replaceFile } from "../../../lib/atomic-write.js";
import { isMissing } from "../../../lib/file-error.js";
import { KeyedQueue } from "../../../lib/keyed-queue.js";
import { logWarning } from "../../../lib/log.js";
import { getProjectDir } from "../../../store/paths.js";
import type { ProjectSecrets } from "./records.js";
import { readProjectSecrets } from "./store.js";

/** Files that agents read. Each is made from the project's secrets, anew at every session start. */
interface DerivedFile {
  name: string;
  /** For the log. */
  madeBy: string;
  /** Empty when the file is to go. */
  text(secrets: ProjectSecrets): string;
}

const queue = new KeyedQueue();

export function derivedFilePath(slug: string, { name }: DerivedFile): string {
  return join(getProjectDir(slug), name);
}

/** Gives the file's path, or null without a file. Fails, and leaves the file, when the secrets can't be read. */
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
