import { lstat, open, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { BRANDING_YML_MARK } from "../../../common/brand/branding-yml.js";
import { type FileSignature, replaceFile, signatureOfStats } from "../../lib/atomic-write.js";
import { errorCode, isMissing } from "../../lib/file-error.js";
import { ensureDir } from "../json-file.js";
import { readIfThere, temporaryBeside } from "./sync-brand-asset.js";

export type GuideOutcome =
  | { status: "unchanged" | "skipped-symlink" }
  /**
   * `backup` is the path where the user's own file was saved. Missing if there was none, or if an earlier copy has the
   * same text.
   */
  | { status: "written"; backup?: string };

interface GuideFile {
  /** Null if the file doesn't exist. */
  signature: FileSignature | null;
  bytes: Buffer | null;
  isLink: boolean;
}

/**
 * Writes the brand guide. If the user has written a file of their own at this path, saves a copy next to it first.
 * Doesn't replace a symlink.
 */
export async function writeGuide(path: string, text: string): Promise<GuideOutcome> {
  await ensureDir(dirname(path));
  for (;;) {
    const file = await readGuideFile(path);
    if (file.isLink) return { status: "skipped-symlink" };
    if (file.bytes?.equals(Buffer.from(text))) return { status: "unchanged" };
    const backup = file.bytes && !isOurs(file) ? await saveBeside(path, file.bytes) : null;
    if (await replaceGuide(path, text, file)) return { status: "written", ...(backup && { backup }) };
  }
}

/** Replaces an older guide with a text that says there is none. A file that we didn't write stays. */
export async function withdrawGuide(path: string, text: string): Promise<void> {
  const file = await readGuideFile(path);
  if (isOurs(file) && !file.bytes?.equals(Buffer.from(text))) await replaceGuide(path, text, file);
}

/**
 * Replaces the guide. Returns false if the file has changed since it was read, because its new text isn't saved
 * anywhere yet.
 */
async function replaceGuide(path: string, text: string, seen: GuideFile): Promise<boolean> {
  const mayRename = async () => (await readGuideFile(path)).signature === seen.signature;
  return (await replaceFile(path, text, { temporary: temporaryBeside(path), mayRename })) !== null;
}

async function readGuideFile(path: string): Promise<GuideFile> {
  try {
    const stats = await lstat(path, { bigint: true });
    const isLink = stats.isSymbolicLink();
    return { signature: signatureOfStats(stats), isLink, bytes: isLink ? null : await readFile(path) };
  } catch (error) {
    if (isMissing(error)) return { signature: null, isLink: false, bytes: null };
    throw error;
  }
}

function isOurs({ bytes }: GuideFile): boolean {
  return bytes?.subarray(0, BRANDING_YML_MARK.length).toString("latin1") === BRANDING_YML_MARK;
}

/** Saves a copy under the first free name and returns its path. Null if there already is a copy with the same text. */
async function saveBeside(path: string, bytes: Buffer): Promise<string | null> {
  for (let count = 1; ; count++) {
    const copy = `${path}.before-voxbury${count > 1 ? `-${count}` : ""}`;
    try {
      const file = await open(copy, "wx", 0o600);
      try {
        await file.writeFile(bytes);
        await file.datasync();
      } finally {
        await file.close();
      }
      return copy;
    } catch (error) {
      if (errorCode(error) !== "EEXIST") throw error;
      if ((await readIfThere(copy).catch(() => null))?.equals(bytes)) return null;
    }
  }
}
