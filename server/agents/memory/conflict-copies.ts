import { readdir, rm, stat } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { errorMessage } from "../../lib/log.js";

const MEMORY_FOLDER = ".skerrow";

/** A copy that the memory sync saved next to a file because both sides had changed it. */
export interface ConflictCopy {
  /** The copy's path in the repository. Starts with ".skerrow/". */
  relPath: string;
  /** The name that the user sees for the repository. */
  label: string;
  absPath: string;
  mtimeMs: number;
  bytes: number;
}

export function isConflictCopyPath(path: string): boolean {
  const segments = path.split(/[\\/]/);
  const name = segments.pop() ?? "";
  return segments.includes(MEMORY_FOLDER) && /^.+\.conflict\..+\.[a-z0-9]+$/i.test(name);
}

/** Returns every conflict copy in a repository's memory folder. Skips what it can't read. */
export async function findConflictCopies(root: string, label: string): Promise<ConflictCopy[]> {
  return findIn(root, join(root, MEMORY_FOLDER), label);
}

async function findIn(root: string, folder: string, label: string): Promise<ConflictCopy[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found = await Promise.all(
    entries.map(async (entry): Promise<ConflictCopy[]> => {
      const absPath = join(folder, entry.name);
      if (entry.isDirectory()) return findIn(root, absPath, label);
      const relPath = relative(root, absPath).split(sep).join("/");
      if (!entry.isFile() || !isConflictCopyPath(relPath)) return [];
      const stats = await stat(absPath).catch(() => null);
      return stats ? [{ relPath, label, absPath, mtimeMs: stats.mtimeMs, bytes: stats.size }] : [];
    }),
  );
  return found.flat();
}

export async function deleteConflictCopies(
  copies: readonly ConflictCopy[],
): Promise<{ deleted: number; bytes: number; failed: string[] }> {
  const result = { deleted: 0, bytes: 0, failed: [] as string[] };
  for (const { label, relPath, absPath, bytes } of copies) {
    if (!isConflictCopyPath(absPath)) {
      result.failed.push(`${label}: ${relPath} (refused: not a conflict copy)`);
      continue;
    }
    try {
      await rm(absPath);
      result.deleted++;
      result.bytes += bytes;
    } catch (error) {
      result.failed.push(`${label}: ${relPath} (${errorMessage(error)})`);
    }
  }
  return result;
}
