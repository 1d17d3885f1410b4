import { NotYet } from "../shell/not-yet.js";
import type { ProjectCards, SessionMap } from "../shell/project-records.js";

/** Asks the board to do something once. Each `n` is a new request, also for the same value. */
export interface BoardSearchRequest {
  slug: string;
  query: string;
  n: number;
}

export interface NewCardRequest {
  slug: string;
  initialValues: object;
  n: number;
}

export interface BoardViewProps {
  slug: string;
  search: BoardSearchRequest | null;
  newCardRequest: NewCardRequest | null;
  onNewCardRequestHandled: () => void;
  sessionMap: SessionMap | undefined;
  cards: ProjectCards;
  onOpenCardElsewhere: (projectId: string, cardId: string) => void;
  onSelectTerminal: (taskId: string) => void;
  onOpenTask: (cardId: string) => void;
  onToggleGit: () => void;
  onToggleMemory: () => void;
  onToggleScope: () => void;
  /** Memories that wait for review. */
  pendingCount: number;
}

export function BoardView(_: BoardViewProps) {
  return <NotYet name="Board" />;
}
