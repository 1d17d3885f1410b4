import type { ProjectMeta } from "../../common/records/project.js";
import type { SessionRecord } from "../../common/records/session.js";
import { claudeSessionIdOf } from "../agents/conversation/find-conversation.js";
import type { ServerContext } from "../api/context.js";
import { errorMessage, logWarning } from "../lib/log.js";
import type { ProjectWithSlug } from "../store/projects/project-registry.js";
import type { SessionManager } from "../store/sessions/session-manager.js";

/*
 * Agents keep running in tmux after the server has stopped, but the next server wouldn't know what they were doing. So
 * this file records it.
 */

/**
 * Records which agents are working, and how to resume them if they don't survive. Call this before the server stops.
 */
export async function checkpointRunningSessions(ctx: ServerContext): Promise<void> {
  const warn = (what: string) => logWarning("restart-recovery", what);
  const running = await findSessions(
    ctx,
    ({ state }) => state === "running",
    ({ id }, reason) => warn(`checkpoint project ${id} failed: ${reason}`),
  );
  // Mark all sessions first, because the time for this is limited, and a session without the mark isn't resumed.
  for (const { sessions, record } of running) {
    await sessions.markInterrupted(record.taskId).catch((error: unknown) => {
      warn(`checkpoint session ${record.taskId} failed: ${errorMessage(error)}`);
    });
  }
  for (const { sessions, record } of running) {
    await claudeSessionIdOf(sessions, record.taskId, record.workspacePath);
  }
}

export interface FoundSession {
  project: ProjectWithSlug;
  sessions: SessionManager;
  record: Readonly<SessionRecord>;
}

/**
 * Returns all sessions on this machine for which `fits` returns true. Reports and skips projects whose sessions can't
 * be read.
 */
export async function findSessions(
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
