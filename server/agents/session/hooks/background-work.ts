import type { BackgroundWork } from "../../../../common/records/session.js";

/** A task of this kind watches something as long as the agent lives, so nobody has to wait for its end. */
const IGNORED_KIND = "monitor";
const MAX_DESCRIPTIONS = 3;
const MAX_DESCRIPTION_CHARACTERS = 80;

const LIVE_MS = 2 * 60 * 60 * 1000;
/** A shell that runs this long is a server that the agent left running, not work. */
const SHELL_LIVE_MS = 30 * 60 * 1000;

/** Summarizes the tasks that count in an agent's list of background tasks. Null if there are none. */
export function summarizeBackgroundWork(tasks: unknown, now: Date): BackgroundWork | null {
  if (!Array.isArray(tasks)) return null;
  const counted = tasks.flatMap((task: unknown) => {
    const { status, type, description }: Record<string, unknown> = Object(task);
    const kind = typeof type === "string" ? type : "unknown";
    return status === "running" && kind !== IGNORED_KIND ? [{ kind, description }] : [];
  });
  if (counted.length === 0) return null;
  return {
    count: counted.length,
    kinds: [...new Set(counted.map(({ kind }) => kind))],
    descriptions: counted
      .flatMap(({ description }) => (typeof description === "string" ? [description] : []))
      .slice(0, MAX_DESCRIPTIONS)
      .map((description) => description.slice(0, MAX_DESCRIPTION_CHARACTERS)),
    observedAt: now.toISOString(),
    shellOnly: counted.every(({ kind }) => kind === "shell"),
  };
}

/** Adds `heldSince`, the time when the session's background work began. It stays the same as long as there is any. */
export function holdBackgroundWork(
  work: BackgroundWork | null,
  previous: BackgroundWork | null | undefined,
  now: Date,
): BackgroundWork | null {
  return work && { ...work, heldSince: previous?.heldSince ?? now.toISOString() };
}

/** Checks whether a card still has to wait for its agent's background work. */
export function isBackgroundWorkLive(work: BackgroundWork | null | undefined, now: number): boolean {
  const isWithin = (time: string, limitMs: number) => {
    // A time in the future means that the computer's clock was ahead. The card must not wait until the clock gets there
    // again.
    const ageMs = now - Date.parse(time);
    return ageMs >= 0 && ageMs <= limitMs;
  };
  if (!work || !isWithin(work.observedAt, LIVE_MS)) return false;
  return !work.shellOnly || isWithin(work.heldSince ?? work.observedAt, SHELL_LIVE_MS);
}
