import type { ListedSession } from "../shell/session-order.js";

const NO_SESSIONS: readonly ListedSession[] = [];

/** The agents that work or wait anywhere, without those that the user hid. */
export function useActiveSessions(): { sessions: readonly ListedSession[] } {
  return { sessions: NO_SESSIONS };
}
