import { realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { isPlainName } from "../../../common/plain-name.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { targetExists } from "../../lib/file-there.js";
import { listNames } from "../../lib/folder-names.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";

const projectsDir = () => join(claudeConfigDir(), "projects");

/** Where the agent keeps the conversations that it led in a workspace, each as `<session id>.jsonl`. */
export async function agentProjectDir(workspace: string): Promise<string> {
  // The agent names the folder after the place it finds itself in, so not after a link that led there.
  const place = await realpath(workspace).catch(() => workspace);
  return join(projectsDir(), place.replace(/[^A-Za-z0-9]/g, "-"));
}

/** Where conversations were found: open windows ask for theirs every moment, and there are many folders. */
const knownFiles = new Map<string, string>();

/** A conversation's file, whichever workspace it was led in. Fails where the agent's folder can't be read. */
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

/** Nearly every conversation lies in its workspace's own folder, and there are thousands of others. */
export async function findIn(
  workspace: string,
  sessionId: string | null | undefined,
): Promise<string | null> {
  if (!isPlainName(sessionId)) return null;
  const file = join(await agentProjectDir(workspace), `${sessionId}.jsonl`);
  return (await targetExists(file)) ? file : null;
}

/** The conversation of a session; where its id is unknown or leads nowhere, the newest of its workspace. */
export async function agentTranscriptPath(session: {
  claudeSessionId?: string | null;
  workspacePath: string;
}): Promise<string | null> {
  const file =
    (await findIn(session.workspacePath, session.claudeSessionId)) ??
    (await findTranscriptById(session.claudeSessionId));
  return file ?? (await newestConversation(session.workspacePath))?.path ?? null;
}

export interface Conversation {
  /** The agent's id of it. */
  id: string;
  path: string;
  createdAtMs: number;
  changedAtMs: number;
}

export const ENDING = ".jsonl";

/** All conversations that were led in a workspace, in no order. */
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
      // Not every file system remembers when a file was made.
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

/** The clock of the file system may lie a little behind ours. */
export const START_SLACK_MS = 1_000;

/** The one conversation that began since a session started; null when there are several to choose from. */
async function onlyConversationSince(workspace: string, startedAt: string): Promise<Conversation | null> {
  const start = Date.parse(startedAt) - START_SLACK_MS;
  if (Number.isNaN(start)) return null;
  const [first, ...others] = (await conversationsOf(workspace)).filter(
    ({ createdAtMs }) => createdAtMs >= start,
  );
  return others.length === 0 ? (first ?? null) : null;
}

/** The agent's id of a card's conversation: the recorded one, else the only one it can be, which is recorded. */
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
    // Without the id the session only can't be told apart from others of its folder.
    return null;
  }
}
