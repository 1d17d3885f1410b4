import { realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { isPlainName } from "../../../common/plain-name.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { targetExists } from "../../lib/file-there.js";
import { listNames } from "../../lib/folder-names.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";

const projectsDir = () => join(claudeConfigDir(), "projects");

/** Returns the folder where the agent stores a workspace's conversations, each as `<session id>.jsonl`. */
export async function agentProjectDir(workspace: string): Promise<string> {
  // The agent names the folder after the workspace's real path, even if it was started through a link.
  const realPath = await realpath(workspace).catch(() => workspace);
  return join(projectsDir(), realPath.replace(/[^A-Za-z0-9]/g, "-"));
}

/**
 * Remembers where conversations were found, because pages ask for them all the time, and searching means reading many
 * folders.
 */
const knownFiles = new Map<string, string>();

/**
 * Returns a conversation's file, no matter which workspace it belongs to. Null if there is none. Throws if the agent's
 * folder can't be read.
 */
export async function findTranscriptById(sessionId: string | null | undefined): Promise<string | null> {
  if (!isPlainName(sessionId)) return null;
  const projects = projectsDir();
  const key = join(projects, sessionId);
  const known = knownFiles.get(key);
  if (known && (await targetExists(known))) return known;
  const folders = await listNames(projects);
  const files = folders.map((folder) => join(projects, folder, `${sessionId}.jsonl`));
  const found = await Promise.all(files.map(targetExists));
  const file = files.find((_, at) => found[at]);
  if (file) knownFiles.set(key, file);
  else knownFiles.delete(key);
  return file ?? null;
}

/**
 * Returns a conversation's file if it's in the workspace's own folder. Nearly all are, so this avoids searching
 * thousands of other folders.
 */
export async function findInWorkspace(
  workspace: string,
  sessionId: string | null | undefined,
): Promise<string | null> {
  if (!isPlainName(sessionId)) return null;
  const file = join(await agentProjectDir(workspace), `${sessionId}.jsonl`);
  return (await targetExists(file)) ? file : null;
}

/**
 * Returns a session's conversation. If its id is unknown or has no file, returns the workspace's newest one. Null if
 * there is none.
 */
export async function agentTranscriptPath(session: {
  claudeSessionId?: string | null;
  workspacePath: string;
}): Promise<string | null> {
  const file =
    (await findInWorkspace(session.workspacePath, session.claudeSessionId)) ??
    (await findTranscriptById(session.claudeSessionId));
  return file ?? (await newestConversation(session.workspacePath))?.path ?? null;
}

export interface Conversation {
  /** The id that the agent gave the conversation. */
  id: string;
  path: string;
  createdAtMs: number;
  changedAtMs: number;
}

export const ENDING = ".jsonl";

/** Returns all conversations of a workspace, in no particular order. */
export async function conversationsOf(workspace: string): Promise<Conversation[]> {
  return conversationsIn(await agentProjectDir(workspace));
}

export async function conversationsIn(folder: string): Promise<Conversation[]> {
  const names = (await listNames(folder)).filter((name) => name.endsWith(ENDING));
  const found = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name);
      const stats = await stat(path).catch(() => null);
      if (!stats?.isFile()) return [];
      const changedAtMs = stats.mtimeMs;
      // If the file system doesn't store when a file was created, use the time of its last change.
      return [
        {
          id: name.slice(0, -ENDING.length),
          path,
          createdAtMs: stats.birthtimeMs || changedAtMs,
          changedAtMs,
        },
      ];
    }),
  );
  return found.flat();
}

export async function newestConversation(workspace: string): Promise<Conversation | null> {
  const conversations = await conversationsOf(workspace);
  return conversations.reduce<Conversation | null>(
    (newest, other) => (newest && newest.changedAtMs >= other.changedAtMs ? newest : other),
    null,
  );
}

/**
 * Subtract this from a start time before comparing it with the times of files, because the file system's clock may be
 * slightly behind ours.
 */
export const START_SLACK_MS = 1_000;

/** Returns the workspace's only conversation that was created since `startedAt`. Null if there are several or none. */
async function onlyConversationSince(workspace: string, startedAt: string): Promise<Conversation | null> {
  const start = Date.parse(startedAt) - START_SLACK_MS;
  if (Number.isNaN(start)) return null;
  const [first, ...others] = (await conversationsOf(workspace)).filter(
    ({ createdAtMs }) => createdAtMs >= start,
  );
  return others.length === 0 ? (first ?? null) : null;
}

/**
 * Returns the agent's id for a card's conversation. If none is recorded, but the workspace has only one conversation
 * since the session's start, records and returns the id of that one. Null if it stays unknown.
 */
export async function claudeSessionIdOf(
  sessions: Pick<SessionManager, "get" | "setClaudeSession">,
  taskId: string,
  workspace: string,
): Promise<string | null> {
  try {
    const record = await sessions.get(taskId);
    if (!record || record.claudeSessionId) return record?.claudeSessionId ?? null;
    const conversation = await onlyConversationSince(workspace, record.startedAt);
    if (conversation) await sessions.setClaudeSession(taskId, conversation.id);
    return conversation?.id ?? null;
  } catch {
    // Don't fail, because a session also works without this id. But its conversation may then be confused with others
    // in the folder.
    return null;
  }
}
