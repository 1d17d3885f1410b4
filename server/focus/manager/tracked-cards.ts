import type { Card } from "../../../common/records/board.js";
import type { FocusCardLink, FocusSession } from "../../../common/records/focus-session.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";

export type TrackedCard = Pick<Card, "title" | "prompt" | "notes" | "sourceEmail" | "linkedTask">;

/** The boards on which sessions track a card. */
export interface TrackedCardOps {
  get(link: FocusCardLink): Promise<TrackedCard | null>;
  /** Shows on the board that the session works on the card. */
  take(sessionId: string, link: FocusCardLink): Promise<void>;
  /** Looks whether the board still says so, while the session works. */
  follow(sessionId: string, link: FocusCardLink): Promise<void>;
  /** Takes the card out of In Progress, unless a colleague has gone on with it. */
  putBack(sessionId: string, link: FocusCardLink): Promise<void>;
}

type Tracking = Pick<FocusSession, "id" | "cardLink">;

/**
 * Lets cards follow the sessions that work on them. The moves of one session wait for each other, since a board in
 * the team cloud may take its time. None of them fails: a card out of reach holds up no session.
 */
export class TrackedCards {
  private readonly moves = new KeyedQueue();

  constructor(private readonly ops: TrackedCardOps) {}

  /** The card that a session took over from the board, for its agent. */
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
   * Puts a card back into the backlog that nobody works on any more. What a person has moved elsewhere stays there.
   * `isOver` is asked when it comes to that.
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
