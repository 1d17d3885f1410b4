import { stat } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage, logWarning } from "../../lib/log.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import {
  installAgentHooks,
  installMemoryCaptureHook,
  installScopeCheckHook,
  removeScopeCheckHook,
} from "../agent/agent-hooks.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import { ensureClaudeFolderTrusted } from "../agent/claude-settings.js";
import { hideSessionFiles } from "../worktrees/exclude.js";
import type { CardSession } from "./card-session.js";

/**
 * Prepares a folder for an agent. Installs the hooks that report to the card, and tells the agent that the user trusts
 * the folder. Throws if a worktree's branch brought other settings than the user has allowed.
 */
export async function prepareFolder(session: CardSession, folder: string, tag: string): Promise<void> {
  const { project, card } = session;
  const { trustScope } = getAgentDescriptor(card.agent);
  try {
    await installHooks(session, folder);
  } catch (error) {
    logWarning(tag, `could not install hooks in ${folder}: ${errorMessage(error)}`);
  }
  // Only scan worktrees, because the project's own folder has just been checked. This scan also covers the git commands
  // and the start that follow.
  if (folder !== project.repoPath) await assertFolderTrusted(folder, trustScope, { fresh: true });
  await Promise.all([hideSessionFiles(folder), ensureClaudeFolderTrusted(folder)]);
}

async function installHooks({ slug, project, card }: CardSession, folder: string): Promise<void> {
  await installAgentHooks(folder, { source: slug, taskId: card.id });
  if (getAgentDescriptor(card.agent).id !== "claude") await removeScopeCheckHook(folder);
  else if (project.cloudSynced) {
    await installScopeCheckHook(folder, slug);
    await installMemoryCaptureHook(folder, slug);
  }
}

/** Checks whether a folder is a linked worktree and one of those that were created for the card. */
export async function isOwnWorktree(
  folder: string,
  candidates: readonly string[],
  projectFolder: string,
): Promise<boolean> {
  const isLinked = await stat(join(folder, ".git")).then(
    (entry) => entry.isFile(),
    () => false,
  );
  if (!isLinked) return false;
  const [own, main, ...others] = await Promise.all([folder, projectFolder, ...candidates].map(fileIdentity));
  return Boolean(own) && own !== main && others.includes(own ?? null);
}

/** Returns what identifies the file or folder that a path leads to, whatever it's called. Null if there is none. */
async function fileIdentity(path: string): Promise<string | null> {
  try {
    const { dev, ino } = await stat(path, { bigint: true });
    return `${dev}:${ino}`;
  } catch {
    return null;
  }
}
