/*
 * Puts one file back to a recorded state, provided that its content still has the hash that the
 * caller was shown. The restore runs under the file's lock, and the comparison goes to the
 * workspace as a callback.
 */
import type { FocusContext } from "../context.js";
import { FileConflictError, FileOpError } from "../errors.js";
import { contentHash, readRegular } from "../files/read-file.js";
import { withFileLocks } from "../files/with-file-locks.js";
import { resolveInWorkspace } from "../files/workspace-path.js";
import { focusSession, withFileErrors } from "../guards.js";

interface RestoreFileInput {
  sessionId: string;
  path: string;
  ref: "session" | "turn";
  baseHash: string | null;
}

/** Restores one file. Throws if it has changed since the user saw it. */
export async function restoreFile(
  ctx: FocusContext,
  { sessionId, path, ref, baseHash }: RestoreFileInput,
): Promise<{ ok: true }> {
  const session = await focusSession(ctx, sessionId);
  const workspace = await ctx.getFocusWorkspace();
  const folder = session.workingProjectDir;
  return withFileErrors(async () => {
    const { abs, rel } = await resolveInWorkspace(folder, path, { forWrite: true, followFinal: false });
    const assertUnchanged = async () => {
      const hash = await hashOf(abs);
      // Null stands for "no file" on both sides, so a file that has appeared or disappeared since
      // then is a conflict too.
      if (hash !== baseHash) throw new FileConflictError(hash);
      await workspace.assertFileWritable(folder, [rel]);
    };
    await withFileLocks([abs], () => workspace.restoreFile(session, ref, rel, assertUnchanged));
    return { ok: true };
  });
}

/** Returns the hash of the file's content. Null if there is no file. */
async function hashOf(abs: string): Promise<string | null> {
  try {
    const found = await readRegular(abs);
    if ("bytes" in found) return contentHash(found.bytes);
  } catch (error) {
    // A missing or replaced parent folder also counts as "no file", so a file can be restored
    // after its whole folder was deleted.
    if (error instanceof FileOpError && ["NOT_FOUND", "NOT_A_DIRECTORY"].includes(error.code)) return null;
    throw error;
  }
  // Reached when the file was found without its bytes, so there is nothing to compare.
  throw new FileOpError("NOT_EDITABLE", "The file is too large to be changed from Focus");
}
