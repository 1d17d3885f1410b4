import { useEffect, useEffectEvent, useRef, useState } from "react";
import { refreshCards } from "../../shell/cards/card-lists.js";
import type { ApproveInput, ApproveResult } from "../../shell/cards/types.js";
import { useIsCompleting } from "../../shell/completion/completing.js";
import { handleCompletionOutcome } from "../../shell/completion/handle-outcome.js";
import { completionClient } from "../../shell/session-procedures.js";

/** The result of a completion that the user has to read, for example because it asks for a decision. */
export interface OpenOutcome {
  result: ApproveResult;
  /** The input that led to this result. The user's decision is added to it. */
  input: ApproveInput;
}

const READING_MS = 3000;

/**
 * Keeps the result of a completion for the card's own screen. If the user leaves the card within seconds, they can't
 * have read it, so it is then shown as a notice.
 */
export function useOutcome(cardId: string) {
  const [outcome, setOutcome] = useState<OpenOutcome | null>(null);
  const last = useRef<{ outcome: OpenOutcome | null; at: number }>({ outcome: null, at: 0 });
  const isCompleting = useIsCompleting(cardId);
  const onLeave = useEffectEvent(() => {
    const { outcome: unread, at } = last.current;
    if (!unread || isCompleting || Date.now() - at > READING_MS) return;
    handleCompletionOutcome(unread.result, unread.input, completionClient, refreshCards);
  });
  useEffect(() => () => onLeave(), []);
  const showOutcome = (next: OpenOutcome | null) => {
    last.current = { outcome: next, at: Date.now() };
    setOutcome(next);
  };
  return { outcome, showOutcome };
}
