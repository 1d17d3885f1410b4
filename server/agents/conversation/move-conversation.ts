import { mkdir, rename } from "node:fs/promises";
import { basename, join } from "node:path";
import { isFolder } from "../../lib/file-there.js";
import { logFailure } from "../../lib/log.js";
import { agentProjectDir, ENDING, findInWorkspace, findTranscriptById } from "./find-conversation.js";

/**
 * Moves a conversation to the folder where an agent in this workspace will look for it. False if this machine doesn't
 * have it. Copying isn't enough, because a search by id could then find the older file.
 */
export async function moveConversation(
  sessionId: string | null | undefined,
  workspace: string,
): Promise<boolean> {
  if (await findInWorkspace(workspace, sessionId)) return true;
  const file = await findTranscriptById(sessionId);
  if (!file) return false;
  const folder = await agentProjectDir(workspace);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // Move the attachments first, so that the next call can finish an interrupted move.
  await moveAttachments(file.slice(0, -ENDING.length), folder);
  await rename(file, join(folder, basename(file)));
  return true;
}

/**
 * Moves the folder that is named after the conversation. In it, the agent stores long tool results and what its
 * subagents said.
 */
async function moveAttachments(attachments: string, folder: string): Promise<void> {
  if (!(await isFolder(attachments))) return;
  await rename(attachments, join(folder, basename(attachments))).catch((error: unknown) =>
    logFailure("session", `${attachments} did not move with its conversation`, error),
  );
}
