import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { resolveClaudeBinary } from "../../agents/agent/agent-binary.js";
import { ensureClaudeFolderTrusted } from "../../agents/agent/claude-settings.js";
import { moveConversation } from "../../agents/conversation/move-conversation.js";
import { noteTypedTexts } from "../../agents/memory/typed-lines.js";
import { isWrittenByTeam } from "../../agents/session/written-by-team.js";
import { logFailure } from "../../lib/log.js";
import { recordAudit } from "../../store/cloud/audit.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import { recordWorktree } from "../cards/own-worktree.js";
import { buildFocusClaudeArgs, type SpawnMode } from "./agent-command.js";
import { EndedBeforeStartError, unlessEnded } from "./agent-lives.js";
import { followConversation, forgetEmptyConversation, resumableConversations } from "./conversations.js";
import { writeFocusMcpConfig } from "./mcp-config.js";
import type { ManagerParts } from "./needs.js";
import { setUpOf } from "./set-up.js";
import { focusTerminalId } from "./terminal-ids.js";
import { requireWorkingFolder } from "./working-folder.js";

/** Added to the usual tmux options, so that the agent knows whether its terminal has the focus. */
const FOCUS_TMUX_OPTIONS = [["set-option", "-g", "focus-events", "on"]];

export interface FocusStart {
  mode: SpawnMode;
  /** The conversation to resume. Defaults to the latest one that has messages. */
  conversation?: string;
}

/** Starts a session and returns the id of its agent's terminal. Empty if the session has a local model. */
export async function startSession(
  parts: ManagerParts,
  sessionId: string,
  start: FocusStart,
  ended: AbortSignal,
): Promise<string> {
  // The last agent may have switched to another conversation before it ended on its own, so look for that conversation
  // first.
  if (start.mode === "resume")
    await followConversation(parts.store, sessionId, { orCleared: false }).catch(() => null);
  const session = await parts.store.get(sessionId);
  if (!session) throw new Error("Session not found");
  if (session.isTemplate) {
    throw new Error("Templates can't be spawned directly — launch a copy instead");
  }
  if (ended.aborted) throw new EndedBeforeStartError();
  if (session.runtime === "local") {
    if (!session.localLlm) throw new Error("No local LLM endpoint configured");
    await recordStart(parts, session);
    return "";
  }
  await startAgent(parts, session, start, ended);
  return focusTerminalId(sessionId);
}

/** Returns the id of the conversation to resume. Throws if it doesn't exist. */
async function chooseConversation(session: FocusSession, wanted: string | undefined): Promise<string> {
  const found = await resumableConversations(session);
  const chosen = wanted === undefined ? found[0] : found.find(({ id }) => id === wanted);
  if (!chosen) throw new Error("No local transcript to resume");
  return chosen.id;
}

async function startAgent(
  parts: ManagerParts,
  session: FocusSession,
  { mode, conversation }: FocusStart,
  ended: AbortSignal,
): Promise<void> {
  const { terminal, live, setUp, failedStarts } = parts;
  const { id } = session;
  const cwd = await requireWorkingFolder(session);
  if (terminal.isAlive(focusTerminalId(id))) throw new Error("Session is already running");
  const claudeSessionId = mode === "resume" ? await chooseConversation(session, conversation) : randomUUID();
  if (!(await resolveClaudeBinary())) throw new Error("Claude Code was not found on this machine.");
  await assertFolderTrusted(cwd, "all", { fresh: true });
  await ensureClaudeFolderTrusted(cwd);
  await unlessEnded(ended, live.beforeSpawn(session));

  const board = await parts.boardMcpServer(session).catch(() => null);
  const mcpConfig = await writeFocusMcpConfig(id, [...session.mcpServers, ...(board ? [board] : [])]);
  const claudeBaseDir = parts.getGlobalClaudeBaseDir();
  const { args, env } = buildFocusClaudeArgs(
    { ...session, claudeSessionId },
    { mode, mcpConfig, freshId: claudeSessionId, claudeBaseDir },
  );
  if (ended.aborted) throw new EndedBeforeStartError();
  // A stopping server may have released the terminal of a running agent. Starting a second agent would end that one.
  if (parts.isClosing()) throw new Error("The server is stopping.");
  if (session.dangerouslySkipPermissions) recordSkippedPermissions(session, mode);

  await withConversation(parts, session, claudeSessionId, async () => {
    if (mode === "resume") await moveConversation(claudeSessionId, cwd);
    await terminal.spawn(focusTerminalId(id), "claude", args, {
      cwd,
      env: { ...process.env, ...env },
      useTmux: true,
      tmuxSetup: FOCUS_TMUX_OPTIONS,
      folderScanned: true,
      withoutCard: true,
    });
    failedStarts.watch(id);
  });
  setUp.bumpGen(id);
  if (mode === "fresh") void setUp.type(id, composeSetUp(parts, session));
}

/**
 * Saves the conversation's id before the agent starts, so that the next server finds it after a crash. If the start
 * fails, ends the agent and restores the old id.
 */
async function withConversation(
  parts: ManagerParts,
  session: FocusSession,
  claudeSessionId: string,
  start: () => Promise<void>,
): Promise<void> {
  const { store, terminal, live } = parts;
  const { id, claudeSessionId: earlier, earlierConversations } = session;
  const isNew = claudeSessionId !== earlier;
  if (isNew) await store.setClaudeSessionId(id, claudeSessionId);
  try {
    await start();
    terminal.onExit(focusTerminalId(id), () => {
      void forgetEmptyConversation(store, id, claudeSessionId).catch(() => undefined);
    });
    await live.afterSpawn({ ...session, claudeSessionId }, focusTerminalId(id)).catch((error: unknown) => {
      logFailure("focus", `Plenara: Focus turn tracking did not start for ${id}`, error);
    });
    await recordStart(parts, session);
  } catch (error) {
    live.onKilled(id);
    await terminal.killSession(focusTerminalId(id));
    const restoreConversation = (now: FocusSession) => {
      Object.assign(now, { claudeSessionId: earlier, earlierConversations });
    };
    if (isNew) await store.mutate(id, restoreConversation).catch(() => undefined);
    throw error;
  }
}

async function recordStart({ store, cards }: ManagerParts, session: FocusSession): Promise<void> {
  await store.setSpawnedAt(session.id, new Date().toISOString());
  await store.openTimeEntry(session.id);
  // Record the worktree now, because older sessions may have no record of it, and the agent may have changed its
  // branch.
  await recordWorktree(store, session).catch(() => undefined);
  void cards.takeTrackedCard(session);
}

async function composeSetUp(parts: ManagerParts, session: FocusSession): Promise<string[]> {
  const { texts, adoptedCard } = await setUpOf(parts, session);
  const card = adoptedCard && isWrittenByTeam(adoptedCard) ? adoptedCard : null;
  await noteTypedTexts(texts, {
    card: card && { id: session.cardLink?.cardId ?? "", prompt: card.prompt },
  });
  return texts;
}

function recordSkippedPermissions(session: FocusSession, action: SpawnMode): void {
  recordAudit({
    kind: "skip-permissions-start",
    project: session.cardLink?.projectSlug ?? basename(session.workingProjectDir),
    subject: `Focus session ${session.name || session.id}`,
    detail: { action, model: session.model, where: "focus" },
  });
}
