import { DONE_COLUMN, TRASH_COLUMN } from "../../common/records/columns.js";
import type { ProjectMeta } from "../../common/records/project.js";
import type { SessionRecord } from "../../common/records/session.js";
import { claudeSessionIdOf } from "../agents/agent/transcripts.js";
import { attachAgent, deliverOwedPrompt, hasLivingAgent } from "../agents/session/adopt-session.js";
import { withCard } from "../agents/session/card-queue.js";
import { sessionPlace } from "../agents/session/card-session.js";
import { resumeSession } from "../agents/session/resume-session.js";
import type { ServerContext } from "../api/context.js";
import { errorMessage, log, logWarning } from "../lib/log.js";
import type { ProjectWithSlug } from "../store/projects/project-registry.js";
import type { SessionManager } from "../store/sessions/session-manager.js";
import { exists } from "../store/trust/git-scan/git-folders.js";
import { mapSideBySide } from "../store/trust/side-by-side.js";

/*
 * Agents outlive the server in tmux. What the server loses when it stops is the connection to them, and the knowledge
 * of what they were doing.
 */

const AGENTS_AT_ONCE = 4;

interface FoundSession {
  project: ProjectWithSlug;
  sessions: SessionManager;
  record: Readonly<SessionRecord>;
}

/** All sessions of this machine that fit. A project whose sessions can't be read is reported and passed over. */
async function findSessions(
  ctx: ServerContext,
  fits: (record: Readonly<SessionRecord>) => boolean,
  report: (project: ProjectMeta, reason: string) => void,
): Promise<FoundSession[]> {
  const found: FoundSession[] = [];
  for (const project of await ctx.registry.listWithSlugs()) {
    try {
      const sessions = await ctx.getSessionManager(project.slug);
      const records = Object.values(await sessions.list()).filter(fits);
      found.push(...records.map((record) => ({ project, sessions, record })));
    } catch (error) {
      report(project, errorMessage(error));
    }
  }
  return found;
}

/** Before the server stops: notes which agents are at work, and how to go on with them should they not survive. */
export async function checkpointRunningSessions(ctx: ServerContext): Promise<void> {
  const warn = (what: string) => logWarning("restart-recovery", what);
  const running = await findSessions(
    ctx,
    ({ state }) => state === "running",
    ({ id }, reason) => warn(`checkpoint project ${id} failed: ${reason}`),
  );
  // The time may end in between, and without the mark a session is not gone on with at all.
  for (const { sessions, record } of running) {
    await sessions.markInterrupted(record.taskId).catch((error: unknown) => {
      warn(`checkpoint session ${record.taskId} failed: ${errorMessage(error)}`);
    });
  }
  for (const { sessions, record } of running) {
    await claudeSessionIdOf(sessions, record.taskId, record.workspacePath);
  }
}

const ATTACHABLE = ["running", "review", "paused"];

/** Connects this server to all agents that went on without one. */
export async function reattachTmuxSessions(ctx: ServerContext, signal?: AbortSignal): Promise<void> {
  const warn = ({ id }: ProjectMeta, reason: string) =>
    logWarning("tmux-reattach", `${id} failed: ${reason}`);
  const left = await findSessions(
    ctx,
    ({ tmuxSocket, state }) => tmuxSocket !== undefined && ATTACHABLE.includes(state),
    warn,
  );
  await mapSideBySide(left, AGENTS_AT_ONCE, async (found) => {
    if (signal?.aborted) return;
    const { project, record } = found;
    try {
      // A person may be starting this very card.
      await withCard(record.taskId, () => reattach(ctx, found));
    } catch (error) {
      warn(project, `${record.taskId}: ${errorMessage(error)}`);
    }
  });
}

async function reattach(ctx: ServerContext, { project, record }: FoundSession): Promise<void> {
  const { taskId, state, workspacePath } = record;
  const place = await sessionPlace(ctx, project.slug, project, taskId);
  if (ctx.terminalManager.has(taskId) || !(await hasLivingAgent(ctx, place))) return;
  await attachAgent(ctx, place, await firstThatExists([workspacePath, project.repoPath]));
  log("tmux-reattach", `reattached ${project.id}/${taskId} (${state})`);
  void deliverOwedPrompt(ctx, place);
}

async function firstThatExists(folders: readonly string[]): Promise<string | null> {
  for (const folder of folders) if (folder && (await exists(folder))) return folder;
  return null;
}

function isInterrupted({ state, interruptedAt }: Readonly<SessionRecord>): boolean {
  return state === "running" && interruptedAt !== undefined;
}

/** Starts the agents anew that were at work when the last server stopped, and did not survive until now. */
export async function resumeInterruptedSessions(ctx: ServerContext, signal?: AbortSignal): Promise<void> {
  for (const { project, sessions, record } of await findSessions(ctx, isInterrupted, () => undefined)) {
    if (signal?.aborted) return;
    const { taskId } = record;
    const name = `${project.id}/${taskId}`;
    try {
      if (!(await isStillWanted(ctx, project.slug, sessions, taskId))) continue;
      await resumeSession(ctx, { slug: project.slug, taskId });
      await sessions.clearInterrupted(taskId);
      log("restart-recovery", `auto-resumed ${name}`);
    } catch (error) {
      logWarning("restart-recovery", `auto-resume ${name} left flagged: ${errorMessage(error)}`);
    }
  }
}

/** Others may have taken a while to resume, and a person may have acted meanwhile. */
async function isStillWanted(
  ctx: ServerContext,
  slug: string,
  sessions: SessionManager,
  taskId: string,
): Promise<boolean> {
  const record = await sessions.get(taskId);
  if (!record || !isInterrupted(record) || ctx.terminalManager.isAlive(taskId)) return false;
  const card = await (await ctx.getBoardManager(slug)).getCard(taskId);
  return card?.columnId !== DONE_COLUMN && card?.columnId !== TRASH_COLUMN;
}
