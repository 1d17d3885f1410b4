import type { FocusTurnState } from "../../common/focus/live-events.js";
import type { FocusSession } from "../../common/records/focus-session.js";
import {
  activeEntryElapsedMs,
  entriesTotalMs,
  lastRunStart,
  unloggedTime,
} from "../../common/time/entries.js";
import { findTranscriptById } from "../agents/conversation/find-conversation.js";
import { RpcError } from "../lib/rpc-error.js";
import { wait } from "../lib/wait.js";
import type { FocusContext } from "./context.js";
import { assertServerStays } from "./guards.js";
import { currentBranchOf, type SessionBranchInfo, sessionBranchInfo } from "./lists/branch-info.js";
import { lastTranscriptCwd } from "./lists/transcript.js";
import { cachedPullRequest, type PullRequestInfo } from "./pull-requests/lookup.js";
import type { FocusUsage } from "./running/usage-tally.js";
import { isBlankSession } from "./store/blank-session.js";

export interface FocusSessionSummary
  extends Pick<
    FocusSession,
    | "id"
    | "name"
    | "color"
    | "runtime"
    | "workingProjectDir"
    | "model"
    | "effort"
    | "saved"
    | "isTemplate"
    | "sharedTemplateId"
    | "updatedAt"
    | "lastSpawnedAt"
    /** The board card that the session works on. */
    | "cardLink"
  > {
  running: boolean;
  /** Whether the session is unsaved and has no content worth keeping. */
  isBlank: boolean;
  injectionCount: number;
  noteCount: number;
  skillCount: number;
  mcpCount: number;
  trackedMs: number;
  /** The time that isn't logged yet and would be lost with the session. Includes the running entry. */
  unloggedMs: number;
}

/** Lists all sessions, the most recently changed one first. */
export async function listSessionSummaries(ctx: FocusContext): Promise<FocusSessionSummary[]> {
  const [store, manager] = await Promise.all([ctx.getFocusStore(), ctx.getFocusManager()]);
  const now = Date.now();
  const sessions = await store.list();
  assertServerStays(ctx);
  return Promise.all(sessions.map((session) => summaryOf(session, manager.isRunning(session), now)));
}

async function summaryOf(session: FocusSession, running: boolean, now: number): Promise<FocusSessionSummary> {
  const { timeEntries, activeTimeEntryId } = session;
  return {
    id: session.id,
    name: session.name,
    color: session.color,
    runtime: session.runtime,
    workingProjectDir: session.workingProjectDir,
    model: session.model,
    effort: session.effort,
    saved: session.saved,
    isTemplate: session.isTemplate,
    sharedTemplateId: session.sharedTemplateId,
    updatedAt: session.updatedAt,
    // A local chat has no start time after it has ended, so use the start of its last time entry.
    lastSpawnedAt: session.lastSpawnedAt ?? lastRunStart(timeEntries),
    cardLink: session.cardLink,
    running,
    isBlank: await isBlankSession(session),
    injectionCount: session.injections.length,
    noteCount: session.notes.length,
    skillCount: session.skills.length,
    mcpCount: session.mcpServers.length + session.detectedMcp.length,
    trackedMs: entriesTotalMs(timeEntries, activeTimeEntryId, now),
    unloggedMs:
      unloggedTime(timeEntries, activeTimeEntryId).ms +
      (activeEntryElapsedMs(timeEntries, activeTimeEntryId, now) ?? 0),
  };
}

export interface FocusCardState {
  id: string;
  turn: FocusTurnState;
  branch: string | null;
  pr: PullRequestInfo | null;
}

/** Don't wait longer than this for GitHub, because the user must see quickly that an agent is waiting for them. */
const PULL_REQUEST_MS = 3_000;

/**
 * Returns what can change in the list of sessions without the user doing anything: the agents' turns, branches and pull
 * requests. Leaves out deleted sessions.
 */
export async function cardStates(
  ctx: FocusContext,
  { sessionIds }: { sessionIds: readonly string[] },
): Promise<FocusCardState[]> {
  const [store, workspace] = await Promise.all([ctx.getFocusStore(), ctx.getFocusWorkspace()]);
  const states = sessionIds.map(async (id): Promise<FocusCardState | null> => {
    const session = await store.get(id);
    if (!session) return null;
    const folder = session.workingProjectDir;
    const branch = folder ? await currentBranchOf(folder) : null;
    const pr = branch ? await pullRequestSoon(folder, branch) : null;
    return { id, turn: workspace.turnState(id), branch, pr };
  });
  return (await Promise.all(states)).filter((state) => state !== null);
}

/**
 * Returns a branch's pull request. Null if there is none, or if GitHub fails or is slow. If it is slow, a later call
 * gets the cached result.
 */
async function pullRequestSoon(folder: string, branch: string): Promise<PullRequestInfo | null> {
  const late = wait(PULL_REQUEST_MS, { unref: true });
  const found = await Promise.race([cachedPullRequest(folder, branch), late]);
  return found?.kind === "ok" ? found.pr : null;
}

export interface FocusSessionState extends SessionBranchInfo {
  /** Null if the page already has the current record. */
  session: FocusSession | null;
  running: boolean;
  canResume: boolean;
  /** Whether the agent may not have got all its setup texts. */
  sequencerTimedOut: boolean;
  /** The agent's last output if it ended before it was ready; null otherwise. */
  startFailure: string | null;
  usage: FocusUsage | null;
}

/**
 * Returns the state of a session, which open windows poll. `known` is the `updatedAt` of the record that the window
 * has.
 */
export async function sessionState(
  ctx: FocusContext,
  { sessionId, known }: { sessionId: string; known?: string },
): Promise<FocusSessionState> {
  const [store, manager] = await Promise.all([ctx.getFocusStore(), ctx.getFocusManager()]);
  const session = await store.get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Focus session not found");
  const [canResume, usage, branchInfo] = await Promise.all([
    manager.canResume(session),
    manager.usage(session),
    branchOfAgent(session, manager.isRunning(session)),
  ]);
  assertServerStays(ctx);
  return {
    session: session.updatedAt === known ? null : session,
    running: manager.isRunning(session),
    canResume,
    sequencerTimedOut: manager.sequencerTimedOut(sessionId),
    startFailure: manager.startFailure(sessionId),
    ...branchInfo,
    usage,
  };
}

/**
 * Returns the branch that the agent works on. Only uses folders from the current run, because the agent may have worked
 * elsewhere before.
 */
async function branchOfAgent(session: FocusSession, isRunning: boolean): Promise<SessionBranchInfo> {
  const { runtime, workingProjectDir, claudeSessionId, lastSpawnedAt } = session;
  if (runtime !== "claude" || !workingProjectDir) return { branch: null, worktree: null };
  const transcript = isRunning ? await findTranscriptById(claudeSessionId) : null;
  const cwd = transcript && (await lastTranscriptCwd(transcript, lastSpawnedAt ?? ""));
  return sessionBranchInfo(workingProjectDir, cwd);
}
