import { withdrawToast } from "../../kit/toast-store.js";
import { runOnceAtATime, useIsUnderWay, useUnderWay } from "../under-way.js";
import { confirmCompleteNow } from "./ask-while-working.js";

const LOGGING = "log time ";

/** The name with which `runOnceAtATime` completes a card, and the key of the notice that the card wasn't completed. */
export const completionName = (cardId: string) => `complete ${cardId}`;
/**
 * The key of the notice that a card was moved to Done without merging. The notice disappears when the card is
 * completed.
 */
export const unmergedName = (cardId: string) => `unmerged ${cardId}`;
/**
 * The key of the notice that the card's agent was asked to make its work fit to merge. The notice disappears when the
 * agent has finished, or when the user completes the card again.
 */
export const handedBackName = (cardId: string) => `handed back ${cardId}`;
/**
 * The name with which `runOnceAtATime` asks for a card's time, and the key of the notice that the time wasn't logged.
 */
export const timeLogName = (cardId: string) => LOGGING + cardId;

interface Completion {
  slug: string;
  taskId: string;
  /** Whether this continues an earlier press of "Complete", whose questions the user has already answered. */
  isFollowUp?: boolean;
}

/**
 * Runs `complete`, after asking the user if necessary. Every way to complete a card must use this function. Returns
 * null if the user decides against it. Also returns null if the card is already being completed, because the earlier
 * call then reports the outcome.
 */
export async function whileCompleting<Result>(
  { slug, taskId, isFollowUp }: Completion,
  complete: () => Promise<Result>,
): Promise<Result | null> {
  // Asks first, otherwise "Completing…" would already show behind the question.
  if (!(await confirmCompleteNow(slug, taskId, { isFollowUp }))) return null;
  withdrawToast(unmergedName(taskId));
  withdrawToast(handedBackName(taskId));
  return runOnceAtATime(completionName(taskId), complete);
}

/** Whether the card is being completed, no matter on which screen that was started. */
export function useIsCompleting(cardId: string): boolean {
  return useIsUnderWay(completionName(cardId));
}

export function whileLoggingTime<Result>(cardId: string, ask: () => Promise<Result>): Promise<Result | null> {
  return runOnceAtATime(timeLogName(cardId), ask);
}

/**
 * The cards whose Log Time dialog is open. The board keeps them in their column meanwhile, whatever the polls return.
 */
export function useCardsLoggingTime(): readonly string[] {
  return useUnderWay(LOGGING);
}
