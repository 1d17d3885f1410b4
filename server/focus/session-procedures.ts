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

/** A session as lists show it. */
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
  /** Nobody saved it, and nobody would miss it. */
  isBlank: boolean;
  injectionCount: number;
  noteCount: number;
  skillCount: number;
  mcpCount: number;
  trackedMs: number;
  /** What is lost with the session: the running entry counts up to now. */
  unloggedMs: number;
}

/** The one changed last comes first. */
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
    // A chat loses it with its end.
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

/** GitHub may take half a minute, and whether an agent waits for its user can't. */
const PULL_REQUEST_MS = 3_000;

/** What changes on the cards of sessions while nobody touches them. Sessions that are gone are left out. */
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

/** A slow answer is there at the next question. */
async function pullRequestSoon(folder: string, branch: string): Promise<PullRequestInfo | null> {
  const late = wait(PULL_REQUEST_MS, { unref: true });
  const found = await Promise.race([cachedPullRequest(folder, branch), late]);
  return found?.kind === "ok" ? found.pr : null;
}

export interface FocusSessionState extends SessionBranchInfo {
  /** Null when the caller has it already. */
  session: FocusSession | null;
  running: boolean;
  canResume: boolean;
  /** The agent may lack some of what it was to be told at its start. */
  sequencerTimedOut: boolean;
  /** What the agent said when it ended before anybody could speak with it. */
  startFailure: string | null;
  usage: FocusUsage | null;
}

/** Open windows ask this all the time. `known` is the `updatedAt` of the record that they have. */
export async function sessionState(
  ctx: FocusContext,
  { sessionId, known }: { sessionId: string; known?: string },
): Promise<FocusSessionState> {
  const [store, manager] = await Promise.all([ctx.getFocusStore(), ctx.getFocusManager()]);
  const session = await store.get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Focus session not found");
  const [canResume, usage, place] = await Promise.all([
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
    ...place,
    usage,
  };
}

/** Only what the agent said since its start counts: before, it may have worked in another folder. */
async function branchOfAgent(session: FocusSession, isRunning: boolean): Promise<SessionBranchInfo> {
  const { runtime, workingProjectDir, claudeSessionId, lastSpawnedAt } = session;
  if (runtime !== "claude" || !workingProjectDir) return { branch: null, worktree: null };
  const transcript = isRunning ? await findTranscriptById(claudeSessionId) : null;
  const cwd = transcript && (await lastTranscriptCwd(transcript, lastSpawnedAt ?? ""));
  return sessionBranchInfo(workingProjectDir, cwd);
}
