/** As much of `session.list` as is needed here. */
export interface WarnedSession {
  alive: boolean;
  contextWarning: { tokens: number } | null;
}

const FRESH_SESSION_TOKENS = 50_000;

/**
 * The live session that costs most, among those that the user has not decided about. One that is being asked about
 * stays: the next poll must not put another one under the user's click.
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

/** "430K", "1.3M" */
export function tokenText(tokens: number): string {
  if (tokens >= 1_000_000) return `${(Math.round(tokens / 100_000) / 10).toFixed(1)}M`;
  return `${Math.round(tokens / 1000)}K`;
}

/** How many times more a reply costs than in a fresh session. */
export function costMultiple(tokens: number): number {
  return Math.max(2, Math.round(tokens / FRESH_SESSION_TOKENS));
}
