import { useState } from "react";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { resumeCard, useIsResuming } from "../../shell/cards/resume-card.js";
import { startCard, useIsStarting } from "../../shell/cards/start-card.js";
import type { ApproveInput, ApproveResult } from "../../shell/cards/types.js";
import { completeCard } from "../../shell/completion/complete-card.js";
import { useIsCompleting } from "../../shell/completion/completing.js";
import { finishCard, useIsFinishing } from "../../shell/completion/finish-card.js";
import { completionOutcome } from "../../shell/completion/outcome.js";
import { useAutoTimeLogGate } from "../../shell/completion/time-log-gate.js";
import { pageCache } from "../../shell/page-cache.js";
import { focusTerminal } from "../../shell/terminal/terminal-focus.js";
import type { OpenCard } from "../use-open-card.js";
import { type OpenOutcome, useOutcome } from "./use-outcome.js";

export interface SessionActions {
  start(): void;
  resume(): void;
  pause(): void;
  complete(): void;
  finish(): void;
  isStarting: boolean;
  isResuming: boolean;
  isPausing: boolean;
  isCompleting: boolean;
  isFinishing: boolean;
  outcome: OpenOutcome | null;
  showOutcome(outcome: OpenOutcome | null): void;
  /** How many times the session was resumed. Each time, the terminal gets the keyboard focus. */
  resumeCount: number;
}

/** Returns the functions that start, pause, resume and complete a card's session from the card's own screen. */
export function useSessionActions(open: OpenCard, onBack: () => void): SessionActions {
  const { slug, cardId, edits } = open;
  const isShown = useIsShown();
  const gate = useAutoTimeLogGate(slug);
  const pause = useAction(rpc.session.stop, { onDone: refreshCards });
  const { outcome, showOutcome } = useOutcome(cardId);
  const [resumeCount, setResumeCount] = useState(0);

  const onResult = (result: ApproveResult, input: ApproveInput) => {
    if (!isShown()) return false;
    if (completionOutcome(result)) showOutcome({ result, input });
    else {
      showOutcome(null);
      onBack();
    }
    return true;
  };
  const resume = async () => {
    focusTerminal(cardId);
    await edits.save();
    if (await resumeCard(slug, cardId)) setResumeCount((count) => count + 1);
  };
  const complete = async () => {
    await edits.save();
    const card = open.card ?? (await pageCache.board.getCard.fetch({ slug, cardId }).catch(() => null));
    await completeCard(slug, cardId, { card, gate, waitsForTime: true, onResult });
  };
  const finish = async () => {
    await edits.save();
    await finishCard(slug, cardId, onResult);
  };
  return {
    start: () => void startCard({ slug, cardId }),
    resume: () => void resume(),
    pause: () => pause.run({ slug, taskId: cardId }),
    complete: () => void complete(),
    finish: () => void finish(),
    isStarting: useIsStarting(cardId),
    isResuming: useIsResuming(cardId),
    isPausing: pause.isBusy,
    isCompleting: useIsCompleting(cardId),
    isFinishing: useIsFinishing(cardId),
    outcome,
    showOutcome,
    resumeCount,
  };
}
