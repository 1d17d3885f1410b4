/** The fields of a session in `session.list` that say whether its context is too large. */
export interface WarnedSession {
  alive: boolean;
  contextWarning: { tokens: number } | null;
}

const FRESH_SESSION_TOKENS = 50_000;

/**
 * Returns the live session with the largest context that the user hasn't decided about yet. Null if there is none. If
 * they are already being asked about one, returns that one, so that a poll doesn't replace it just before they click.
 */
export function sessionToAskAbout(
  sessions: Readonly<Record<string, WarnedSession>>,
  isAnswered: (taskId: string) => boolean,
  asked: string | null = null,
): { taskId: string; tokens: number } | null {
  const warned = Object.entries(sessions).flatMap(([taskId, { alive, contextWarning }]) =>
    alive && contextWarning && !isAnswered(taskId) ? [{ taskId, tokens: contextWarning.tokens }] : [],
  );
  const same = warned.find(({ taskId }) => taskId === asked);
  if (same) return same;
  return warned.reduce<(typeof warned)[number] | null>(
    (most, next) => (most && most.tokens >= next.tokens ? most : next),
    null,
  );
}

/** Returns a text such as "430K" or "1.3M". */
export function tokenText(tokens: number): string {
  if (tokens >= 1_000_000) return `${(Math.round(tokens / 100_000) / 10).toFixed(1)}M`;
  return `${Math.round(tokens / 1000)}K`;
}

/** Returns how many times more a reply costs than in a new session. */
export function costMultiple(tokens: number): number {
  return Math.max(2, Math.round(tokens / FRESH_SESSION_TOKENS));
}
