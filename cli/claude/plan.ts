import type { ListedCard } from "../../server/api/board/card-view.js";

/** How the user gets to a card's agent. */
export type SessionPlan =
  | { kind: "create" }
  | { kind: "attach"; card: ListedCard }
  | { kind: "resume"; card: ListedCard }
  | { kind: "start"; card: ListedCard; note?: string };

export interface CardFacts {
  card: ListedCard | null;
  isTmuxAlive: boolean;
  /** The id of the card's conversation. Null if there is none. */
  conversation: string | null;
  /** Whether that conversation is stored on this machine. */
  hasTranscript: boolean;
}

export function planClaudeSession({
  card,
  isTmuxAlive,
  conversation,
  hasTranscript,
}: CardFacts): SessionPlan {
  if (!card) return { kind: "create" };
  if (isTmuxAlive) return { kind: "attach", card };
  if (!conversation) return { kind: "start", card };
  if (hasTranscript) return { kind: "resume", card };
  const note = "This card's conversation is not on this machine, so a fresh session starts.";
  return { kind: "start", card, note };
}
