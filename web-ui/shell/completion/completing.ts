import { takeBackToast } from "../../kit/toast-store.js";
import { onceAtATime, useIsUnderWay, useUnderWay } from "../under-way.js";
import { isMeantNow } from "./ask-while-working.js";

const LOGGING = "log time ";

/** Also the key of the notice that the card was not completed. */
export const completionName = (cardId: string) => `complete ${cardId}`;
/** The key of what is told of a card that was moved to Done without merging: completing it makes that untrue. */
export const unmergedName = (cardId: string) => `unmerged ${cardId}`;
/** Also the key of the notice that the card's time was not logged. */
export const timeLogName = (cardId: string) => LOGGING + cardId;

interface Completion {
  slug: string;
  taskId: string;
  /** It goes on with a press on "Complete", whose questions were answered then. */
  isFollowUp?: boolean;
}

/**
 * Every way to complete a card goes through here. Null when its user keeps it open, or when a completion of that card is
 * under way already: that one tells its own outcome.
 */
export async function whileCompleting<Result>(
  { slug, taskId, isFollowUp }: Completion,
  complete: () => Promise<Result>,
): Promise<Result | null> {
  // Before it begins: "Completing…" would stand behind the question.
  if (!(await isMeantNow(slug, taskId, { isFollowUp }))) return null;
  takeBackToast(unmergedName(taskId));
  return onceAtATime(completionName(taskId), complete);
}

/** "Completing…", on whatever screen it began. */
export function useIsCompleting(cardId: string): boolean {
  return useIsUnderWay(completionName(cardId));
}

export function whileLoggingTime<Result>(cardId: string, ask: () => Promise<Result>): Promise<Result | null> {
  return onceAtATime(timeLogName(cardId), ask);
}

/** The cards whose time is being asked for: they stay where they are meanwhile, whatever the polls say. */
export function useCardsLoggingTime(): readonly string[] {
  return useUnderWay(LOGGING);
}
