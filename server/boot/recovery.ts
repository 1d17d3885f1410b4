import { isClosed } from "../../common/records/columns.js";
import type { ProjectMeta } from "../../common/records/project.js";
import type { SessionRecord } from "../../common/records/session.js";
import { attachAgent, deliverOwedPrompt, hasLivingAgent } from "../agents/session/adopt-session.js";
import { withCard } from "../agents/session/card-queue.js";
import { sessionPlace } from "../agents/session/card-session.js";
import { resumeSession } from "../agents/session/resume-session.js";
import type { ServerContext } from "../api/context.js";
import { entryExists } from "../lib/file-there.js";
import { errorMessage, log, logWarning } from "../lib/log.js";
import type { SessionManager } from "../store/sessions/session-manager.js";
import { mapSideBySide } from "../store/trust/side-by-side.js";
import { type FoundSession, findSessions } from "./checkpoint.js";

const AGENTS_AT_ONCE = 4;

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
  for (const folder of folders) if (folder && (await entryExists(folder))) return folder;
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
  return !card || !isClosed(card.columnId);
}
