/*
 * Serves the requests of a focus session that change paths, read a snapshot's text or deal with
 * formatters. The functions turn the session id into its working folder first, and then resolve
 * the given paths inside `withFileErrors`. Changes to paths all go through `changeFiles`, which
 * resolves, locks, checks and then changes, in that order. The two formatter functions share
 * `formatterOf`, so what the user is shown and what gets approved come from the same lookup.
 */
import { RpcError } from "../../lib/rpc-error.js";
import type { FocusContext } from "../context.js";
import { focusWorkdir, withFileErrors, writableWorkdir } from "../guards.js";
import {
  createWorkspaceDir,
  createWorkspaceFile,
  deleteWorkspaceFile,
  deleteWorkspacePath,
  renameWorkspacePath,
} from "./change-paths.js";
import { findFormatter } from "./formatters/find-formatter.js";
import { formatterTrust, recordFormatterTrust } from "./formatters/formatter-trust.js";
import { committedSentence } from "./save-file.js";
import { withFileLocks } from "./with-file-locks.js";
import { resolveInWorkspace } from "./workspace-path.js";

interface OnPath {
  sessionId: string;
  path: string;
}

/**
 * The keys are the kinds that `changePath` accepts. Renaming isn't among them because it needs two
 * paths.
 */
const changes = {
  createFile: createWorkspaceFile,
  createDir: createWorkspaceDir,
  delete: deleteWorkspacePath,
  deleteFile: deleteWorkspaceFile,
};

export async function changePath(
  ctx: FocusContext,
  kind: keyof typeof changes,
  { sessionId, path }: OnPath,
): Promise<{ ok: true }> {
  return changeFiles(ctx, sessionId, [path], (folder) => changes[kind](folder, path));
}

export async function renamePath(
  ctx: FocusContext,
  { sessionId, from, to }: { sessionId: string; from: string; to: string },
): Promise<{ ok: true }> {
  // Passes both names, so that the source and the destination are both locked and checked.
  return changeFiles(ctx, sessionId, [from, to], (folder) => renameWorkspacePath(folder, from, to));
}

async function changeFiles(
  ctx: FocusContext,
  sessionId: string,
  paths: readonly string[],
  change: (folder: string) => Promise<void>,
): Promise<{ ok: true }> {
  const folder = await focusWorkdir(ctx, sessionId);
  return withFileErrors(async () => {
    // With `followFinal: false`, a path that ends in a symlink means the link itself. Deleting or
    // renaming it leaves its target alone.
    const resolve = (path: string) =>
      resolveInWorkspace(folder, path, { forWrite: true, followFinal: false });
    // If one path is refused, the request ends here, before a lock is taken or anything has
    // changed.
    const targets = await Promise.all(paths.map(resolve));
    return withFileLocks(
      targets.map(({ abs }) => abs),
      async () => {
        // Check only now whether the files may be changed, because waiting for their locks may have taken a while.
        await writableWorkdir(
          ctx,
          sessionId,
          targets.map(({ rel }) => rel),
        );
        await change(folder);
        return { ok: true };
      },
    );
  });
}

export async function readSnapshotText(
  ctx: FocusContext,
  { sessionId, path, ref }: OnPath & { ref: "session" | "turn" },
): Promise<{ content: string | null }> {
  const workingProjectDir = await focusWorkdir(ctx, sessionId);
  const workspace = await ctx.getFocusWorkspace();
  return withFileErrors(async () => {
    const { rel } = await resolveInWorkspace(workingProjectDir, path, { followFinal: false });
    return { content: await workspace.readSnapshot({ id: sessionId, workingProjectDir }, ref, rel) };
  });
}

export async function formatterFor(ctx: FocusContext, input: OnPath) {
  const { spec, trust } = await formatterOf(ctx, input);
  const session = await (await ctx.getFocusStore()).get(input.sessionId);
  // `trust` is null if there is no formatter or if it lies outside the working folder. Both flags
  // are then false.
  return {
    name: spec?.name ?? null,
    enabled: session?.formatOnSave ?? true,
    needsApproval: trust?.state === "needs-approval",
    committed: trust?.state === "committed",
    binary: trust?.display ?? null,
  };
}

export async function trustFormatter(ctx: FocusContext, input: OnPath): Promise<{ name: string }> {
  const { spec, trust } = await formatterOf(ctx, input);
  if (!spec) throw new RpcError("BAD_REQUEST", "No formatter for this file");
  if (trust?.state === "committed") throw new RpcError("BAD_REQUEST", committedSentence(spec.name));
  // Stores the hash that `formatterOf` has just computed, so a program that changes later needs a
  // new approval. Without `trust` there is nothing to store.
  if (trust) await recordFormatterTrust(trust);
  return { name: spec.name };
}

async function formatterOf(ctx: FocusContext, { sessionId, path }: OnPath) {
  const folder = await focusWorkdir(ctx, sessionId);
  return withFileErrors(async () => {
    const { realRoot, rel } = await resolveInWorkspace(folder, path);
    const spec = await findFormatter(realRoot, rel);
    return { spec, trust: spec?.local ? await formatterTrust(realRoot, spec) : null };
  });
}
