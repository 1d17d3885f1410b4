import { isPlainName } from "../../common/plain-name.js";
import { type HookEvent, hookEventKind, ingestHookEvent } from "../../server/agents/session/hook-events.js";
import { silentSince } from "../../server/agents/session/hooks/silence.js";
import { AGENT_CARD, WITHOUT_CARD } from "../../server/agents/terminal/terminal-env.js";
import { HOOK_LOCK_PATIENCE_MS, SessionManager } from "../../server/store/sessions/session-manager.js";
import { HookBoard } from "./hook-board.js";
import { bashCommandOf, type HookPayload, hookFolder, readHookPayload, toolInputText } from "./payload.js";

export interface IngestOptions {
  event: string;
  /** The project's slug. */
  source: string;
  taskId?: string;
  toolName?: string;
  toolInput?: string;
}

/**
 * Handles an event of a card's agent. It runs twice for each tool call, so it loads only what a tool call needs. It
 * never fails, because that would disturb the agent.
 */
export async function ingestHook(options: IngestOptions): Promise<void> {
  const { source, taskId } = options;
  if (!isPlainName(taskId) || process.env[WITHOUT_CARD]) return;
  const event = hookEventOf(options, taskId, (await readHookPayload(process.stdin)) ?? {});
  const board = new HookBoard(source, { reloadTokens: hookEventKind(event.event) === "to_review" });
  try {
    const sessions = new SessionManager(source, { lockPatienceMs: HOOK_LOCK_PATIENCE_MS });
    const session = await sessions.get(taskId);
    const since = session && silentSince(session);
    if (since) await subtractSilence(source, taskId, since);
    await ingestHookEvent(sessions, board, event, { beforeCommit });
  } catch {
    // The project may be gone, or a file may be damaged. The server tells the user, who can do something about it.
  }
  await board.idle();
}

function hookEventOf(options: IngestOptions, taskId: string, payload: HookPayload): HookEvent {
  const { tool_name, background_tasks, session_id } = payload;
  return {
    event: options.event,
    taskId,
    toolName: options.toolName ?? (typeof tool_name === "string" ? tool_name : undefined),
    toolInput: options.toolInput ?? toolInputText(payload),
    bashCommand: bashCommandOf(payload),
    backgroundTasks: background_tasks,
    sessionId: typeof session_id === "string" ? session_id : undefined,
    cwd: hookFolder(),
    agentCard: process.env[AGENT_CARD] ?? null,
  };
}

async function subtractSilence(slug: string, cardId: string, since: number): Promise<void> {
  try {
    await (await import("./after-silence.js")).subtractSilence(slug, cardId, since);
  } catch {
    // Continue with the event. The user can correct hours that are too many, but a missed event would be lost.
  }
}

async function beforeCommit(workspace: string, baseRef: string | null): Promise<void> {
  try {
    const { leaveOutForeignBugRows } = await import("../../server/agents/worktrees/brain-logs.js");
    const syncedKeys = await import("../../server/cloud/brain/synced-bug-rows.js");
    await leaveOutForeignBugRows(workspace, baseRef, syncedKeys);
  } catch {
    // Completing the card tries this again.
  }
}
