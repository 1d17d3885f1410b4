import { isObject } from "../../../common/json.js";
import type { RpcOutputs } from "../../kit/rpc.js";

/** An agent that works or waits anywhere on this machine. */
export type ActiveSession = RpcOutputs["project"]["activeSessions"][number];

/** An older snapshot would show work that ended long ago. */
const MAX_AGE_MS = 300_000;

export function snapshotOf(sessions: readonly ActiveSession[], savedAt: number): string {
  return JSON.stringify({ savedAt: new Date(savedAt).toISOString(), sessions });
}

/**
 * Returns the sessions that were stored when the page was last open, to show them until the server responds. Checks
 * each of them, because anybody can change the browser's storage.
 */
export function readActiveSessionsSnapshot(stored: unknown, now: number): ActiveSession[] {
  if (!isObject(stored) || typeof stored.savedAt !== "string" || !Array.isArray(stored.sessions)) return [];
  const age = now - Date.parse(stored.savedAt);
  if (!(age >= 0 && age <= MAX_AGE_MS)) return [];
  return stored.sessions.flatMap((row) => sessionOf(row) ?? []);
}

function sessionOf(row: unknown): ActiveSession | null {
  if (!isObject(row)) return null;
  const { projectSlug, taskId, columnId, updatedAt } = row;
  const state = states.find((known) => known === row.state);
  if (!isText(projectSlug) || !isText(taskId) || !isText(columnId) || !isText(updatedAt) || !state)
    return null;
  return {
    kind: row.kind === "focus" ? "focus" : "card",
    projectSlug,
    projectName: textOr(row.projectName, projectSlug),
    taskId,
    taskTitle: textOr(row.taskTitle, taskId),
    state,
    needsInput: row.needsInput === true,
    columnId,
    updatedAt,
    startedAt: textOr(row.startedAt, updatedAt),
  };
}

const states: readonly ActiveSession["state"][] = [
  "running",
  "review",
  "waiting",
  "paused",
  "failed",
  "completed",
];

const isText = (value: unknown): value is string => typeof value === "string";
const textOr = (value: unknown, otherwise: string) => (isText(value) ? value : otherwise);
