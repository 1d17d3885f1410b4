import { skipToken } from "@tanstack/react-query";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { useCardLists } from "../cards/card-lists.js";
import type { ProjectCards, SessionMap } from "../project-records.js";

const SESSIONS_POLL_MS = 3000;
const MEMORIES_POLL_MS = 60_000;

export interface ProjectData {
  sessionMap: SessionMap | undefined;
  cards: ProjectCards;
  /** False while those in Done, or all others, are still being read. */
  hasAllCards: boolean;
  /** Memories that wait for review. */
  pendingCount: number;
}

/** What the board, the terminals and the notifications share of the active project. */
export function useProjectData(project: string | null, goesOnHidden: boolean): ProjectData {
  const pending = rpc.memory.pending.useQuery(undefined, {
    ...cloudRead,
    refetchInterval: MEMORIES_POLL_MS,
  }).data;
  const { cards, isComplete } = useCardLists(project);
  return {
    sessionMap: useSessions(project, goesOnHidden),
    cards,
    hasAllCards: isComplete,
    pendingCount: pending?.pending.length ?? 0,
  };
}

/**
 * The sessions tell when an agent waits, so they are read on while the page is hidden, once notifications are
 * allowed. Without a retry: the query cache would hold it back until the page shows, and every later poll with it.
 */
export function useSessions(project: string | null, goesOnHidden: boolean): SessionMap | undefined {
  return rpc.session.list.useQuery(project === null ? skipToken : { slug: project }, {
    refetchInterval: SESSIONS_POLL_MS,
    refetchIntervalInBackground: goesOnHidden,
    retry: false,
  }).data;
}
