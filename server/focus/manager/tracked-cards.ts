import type { Card } from "../../../common/records/board.js";
import type { FocusCardLink, FocusSession } from "../../../common/records/focus-session.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";

export type TrackedCard = Pick<Card, "title" | "prompt" | "notes" | "sourceEmail" | "linkedTask">;

/** The operations on the cards that sessions track, on any board. */
export interface TrackedCardOps {
  get(link: FocusCardLink): Promise<TrackedCard | null>;
  /** Shows on the board that the session works on the card. */
  take(sessionId: string, link: FocusCardLink): Promise<void>;
  /**
   * Makes sure that the board still shows that the session works on the card, and tells the user if a colleague works
   * on it too. Called regularly while the session is running.
   */
  follow(sessionId: string, link: FocusCardLink): Promise<void>;
  /** Moves the card back to the backlog, unless a colleague has taken it over. */
  putBack(sessionId: string, link: FocusCardLink): Promise<void>;
}

type Tracking = Pick<FocusSession, "id" | "cardLink">;

/**
 * Updates the cards that sessions track. The changes of one session wait for each other, because a board in the team
 * cloud may be slow. None of them throws, because a session must work even if its card can't be reached.
 */
export class TrackedCards {
  private readonly moves = new KeyedQueue();

  constructor(private readonly ops: TrackedCardOps) {}

  /** Returns the card that the session took over from the board, for its agent. Null if there is none. */
  async adoptedCard({ cardLink }: Tracking) {
    return cardLink?.adopted ? this.ops.get(cardLink).catch(() => null) : null;
  }

  takeTrackedCard({ id, cardLink }: Tracking): Promise<void> {
    return this.change(id, async () => {
      if (cardLink) await this.ops.take(id, cardLink);
    });
  }

  followTrackedCard({ id, cardLink }: Tracking): Promise<void> {
    return this.change(id, async () => {
      if (cardLink) await this.ops.follow(id, cardLink);
    });
  }

  /**
   * Moves the card back to the backlog if it is in progress. `isOver` is called right before that, and can still
   * prevent it.
   */
  demoteTrackedCard(
    { id, cardLink }: Tracking,
    isOver: () => Promise<boolean> | boolean = () => true,
  ): Promise<void> {
    return this.change(id, async () => {
      if (cardLink && (await isOver())) await this.ops.putBack(id, cardLink);
    });
  }

  private change(id: string, move: () => Promise<void>): Promise<void> {
    return this.moves.run(id, move).catch(() => undefined);
  }
}
