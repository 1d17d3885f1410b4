import { access, open, readdir, realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { isPlainName } from "../../../common/plain-name.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";

/** The agent's own folder: its conversations, settings, commands and skills. */
export function claudeConfigDir(): string {
  return process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude");
}

const projectsDir = () => join(claudeConfigDir(), "projects");

/** Where the agent keeps the conversations that it led in a workspace, each as `<session id>.jsonl`. */
export async function agentProjectDir(workspace: string): Promise<string> {
  // The agent names the folder after the place it finds itself in, so not after a link that led there.
  const place = await realpath(workspace).catch(() => workspace);
  return join(projectsDir(), place.replace(/[/.]/g, "-"));
}

/** A conversation's file, whichever workspace it was led in. */
export async function findTranscriptById(sessionId: string | null | undefined): Promise<string | null> {
  if (!isPlainName(sessionId)) return null;
  const folders = await readdir(projectsDir()).catch(() => []);
  const files = await Promise.all(
    folders.map(async (folder) => {
      const file = join(projectsDir(), folder, `${sessionId}.jsonl`);
      return access(file).then(
        () => file,
        () => null,
      );
    }),
  );
  return files.find((file) => file !== null) ?? null;
}

/** The conversation of a session; where its id is unknown or leads nowhere, the newest of its workspace. */
export async function agentTranscriptPath(session: {
  claudeSessionId?: string | null;
  workspacePath: string;
}): Promise<string | null> {
  const file = await findTranscriptById(session.claudeSessionId);
  return file ?? (await newestConversation(session.workspacePath))?.path ?? null;
}

export interface Conversation {
  /** The agent's id of it. */
  id: string;
  path: string;
  createdAtMs: number;
  changedAtMs: number;
}

const ENDING = ".jsonl";

/** All conversations that were led in a workspace, in no order. */
export async function conversationsOf(workspace: string): Promise<Conversation[]> {
  const folder = await agentProjectDir(workspace);
  const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith(ENDING));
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
const START_SLACK_MS = 1_000;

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

const TAIL_BYTES = 262_144;
const TOKENS = "cache_read_input_tokens";

const knownTokens = new Map<string, { size: number; changedAtMs: number; tokens: number | null }>();

/** How many tokens the agent last carried along in a conversation. Reads a file again only when it has changed. */
export async function contextTokensOf(transcript: string): Promise<number | null> {
  try {
    const { size, mtimeMs: changedAtMs } = await stat(transcript);
    const known = knownTokens.get(transcript);
    if (known?.size === size && known.changedAtMs === changedAtMs) return known.tokens;
    const tokens = lastTokenCount(await readTail(transcript, size));
    knownTokens.set(transcript, { size, changedAtMs, tokens });
    return tokens;
  } catch {
    knownTokens.delete(transcript);
    return null;
  }
}

async function readTail(path: string, size: number): Promise<string> {
  const file = await open(path, "r");
  try {
    const length = Math.min(size, TAIL_BYTES);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
    return buffer.toString("utf8", 0, bytesRead);
  } finally {
    await file.close();
  }
}

function lastTokenCount(text: string): number | null {
  for (const line of text.split("\n").reverse()) {
    if (!line.includes(TOKENS)) continue;
    try {
      const entry: { message?: { usage?: { [TOKENS]?: unknown } } } | null = JSON.parse(line);
      const tokens = entry?.message?.usage?.[TOKENS];
      if (typeof tokens === "number") return tokens;
    } catch {
      // The beginning of the tail cuts through a line, and the agent may be writing the last one.
    }
  }
  return null;
}
