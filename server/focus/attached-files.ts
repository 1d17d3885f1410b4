import { readdir, stat, unlink } from "node:fs/promises";
import { basename, join } from "node:path";
import { isMissing } from "../lib/file-error.js";
import { RpcError } from "../lib/rpc-error.js";
import type { FocusContext } from "./context.js";
import { attachedFilesDir } from "./store/blank-session.js";

/** A file that the user attached to a session. */
export interface AttachedFile {
  name: string;
  /** In bytes. */
  size: number;
  mtimeMs: number;
  absolutePath: string;
}

async function folderOf(ctx: FocusContext, sessionId: string): Promise<string> {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Focus session not found");
  return attachedFilesDir(sessionId);
}

/** Returns the files that the user attached to a session, newest first. */
export async function listAttachedFiles(
  ctx: FocusContext,
  { sessionId }: { sessionId: string },
): Promise<AttachedFile[]> {
  const folder = await folderOf(ctx, sessionId);
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  const files = entries
    .filter((entry) => entry.isFile())
    .map(async ({ name }): Promise<AttachedFile | null> => {
      const absolutePath = join(folder, name);
      // Leave the file out if another window has deleted it in the meantime.
      const found = await stat(absolutePath).catch(() => null);
      return found && { name, size: found.size, mtimeMs: found.mtimeMs, absolutePath };
    });
  const there = (await Promise.all(files)).filter((file) => file !== null);
  return there.sort((a, b) => b.mtimeMs - a.mtimeMs);
}

export async function deleteAttachedFile(
  ctx: FocusContext,
  { sessionId, name }: { sessionId: string; name: string },
): Promise<{ ok: true }> {
  const folder = await folderOf(ctx, sessionId);
  if (basename(name) !== name || name.startsWith(".")) throw new RpcError("BAD_REQUEST", "Invalid file name");
  await unlink(join(folder, name)).catch(() => {
    throw new RpcError("NOT_FOUND", "File not found");
  });
  return { ok: true };
}
