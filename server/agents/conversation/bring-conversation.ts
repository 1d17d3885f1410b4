import { mkdir, rename } from "node:fs/promises";
import { basename, join } from "node:path";
import { isFolder } from "../../lib/file-there.js";
import { logFailure } from "../../lib/log.js";
import { agentProjectDir, ENDING, findIn, findTranscriptById } from "./find-conversation.js";

/**
 * Puts a conversation where an agent that is started in a workspace looks for it, and nowhere else. False when this
 * machine doesn't have it. The file is moved: whoever reads a conversation by its id would stay with the older copy.
 */
export async function bringConversation(
  sessionId: string | null | undefined,
  workspace: string,
): Promise<boolean> {
  if (await findIn(workspace, sessionId)) return true;
  const file = await findTranscriptById(sessionId);
  if (!file) return false;
  const folder = await agentProjectDir(workspace);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // First, so that a move that was cut off in between is finished by the next one.
  await moveAttachments(file.slice(0, -ENDING.length), folder);
  await rename(file, join(folder, basename(file)));
  return true;
}

/** The agent keeps what its helpers said, and long answers of tools, in a folder with the conversation's name. */
async function moveAttachments(attachments: string, folder: string): Promise<void> {
  if (!(await isFolder(attachments))) return;
  await rename(attachments, join(folder, basename(attachments))).catch((error: unknown) =>
    logFailure("session", `${attachments} did not move with its conversation`, error),
  );
}
