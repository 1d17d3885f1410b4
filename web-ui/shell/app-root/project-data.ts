import { skipToken } from "@tanstack/react-query";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { useAgentChangesRefresh, useCardLists } from "../cards/card-lists.js";
import type { ProjectCards, SessionMap } from "../project-records.js";

const SESSIONS_POLL_MS = 3000;
const MEMORIES_POLL_MS = 60_000;

export interface ProjectData {
  sessionMap: SessionMap | undefined;
  cards: ProjectCards;
  /** Whether all cards are loaded. The cards in Done are loaded separately from the others. */
  hasAllCards: boolean;
  /** The number of memories that wait for review. */
  pendingCount: number;
}

/** Returns the data that the board, the terminals and the notifications share, and keeps it up to date. */
export function useProjectData(project: string | null, goesOnHidden: boolean): ProjectData {
  const pending = rpc.memory.pending.useQuery(undefined, {
    ...cloudRead,
    refetchInterval: MEMORIES_POLL_MS,
  }).data;
  const { cards, isComplete } = useCardLists(project);
  const sessionMap = useSessions(project, goesOnHidden);
  useAgentChangesRefresh(project, sessionMap);
  return {
    sessionMap,
    cards,
    hasAllCards: isComplete,
    pendingCount: pending?.pending.length ?? 0,
  };
}

/**
 * Polls the sessions of a project. If `goesOnHidden` is set, continues while the page is hidden, because notifications
 * need the sessions. Doesn't retry, because the query cache would delay the retry until the page is visible, and every
 * later poll with it.
 */
export function useSessions(project: string | null, goesOnHidden: boolean): SessionMap | undefined {
  return rpc.session.list.useQuery(project === null ? skipToken : { slug: project }, {
    refetchInterval: SESSIONS_POLL_MS,
    refetchIntervalInBackground: goesOnHidden,
    retry: false,
  }).data;
}
