import { rpc } from "../../kit/rpc.js";
import { pageCache } from "../../shell/page-cache.js";

const POLL_MS = 5_000;
const STATES_POLL_MS = 30_000;
/** Only this many sessions show their state, because the server reads a folder and asks GitHub for each of them. */
const MAX_STATES = 12;
const PROJECTS_FRESH_MS = 60_000;
const TEMPLATES_FRESH_MS = 30_000;

export function useSessionRows() {
  return rpc.focus.list.useQuery(undefined, { refetchInterval: POLL_MS });
}

/** Explains why sessions are missing in the list. Null if none are. */
export function useDamagedSessions(): string | null {
  const paths = rpc.focus.damaged.useQuery(undefined, { refetchInterval: STATES_POLL_MS }).data ?? [];
  if (paths.length === 0) return null;
  return `Some sessions can't be shown, since their files can't be read. Restore earlier copies of ${paths.join(", ")}.`;
}

export function useCardStates(ids: readonly string[]) {
  const sessionIds = ids.slice(0, MAX_STATES);
  const options = { enabled: sessionIds.length > 0, refetchInterval: STATES_POLL_MS };
  return rpc.focus.cardStates.useQuery({ sessionIds }, options).data ?? [];
}

export function useBoardProjects() {
  return rpc.focus.boardProjects.useQuery(undefined, { staleTime: PROJECTS_FRESH_MS }).data ?? [];
}

export function useTeamTemplates() {
  return rpc.focus.sharedTemplates.list.useQuery(undefined, { staleTime: TEMPLATES_FRESH_MS });
}

export async function refreshTemplates(): Promise<void> {
  const { list, sharedTemplates } = pageCache.focus;
  await Promise.all([list.invalidate(), sharedTemplates.list.invalidate()]);
}
