import { takeBackToast } from "../../kit/toast-store.js";
import { onceAtATime, useIsUnderWay, useUnderWay } from "../under-way.js";

const LOGGING = "log time ";

/** Also the key of the notice that the card was not completed. */
export const completionName = (cardId: string) => `complete ${cardId}`;
/** The key of what is told of a card that was moved to Done without merging: completing it makes that untrue. */
export const unmergedName = (cardId: string) => `unmerged ${cardId}`;
/** Also the key of the notice that the card's time was not logged. */
export const timeLogName = (cardId: string) => LOGGING + cardId;

/** Null when a completion of that card is under way already: it tells its own outcome. */
export function whileCompleting<Result>(
  cardId: string,
  complete: () => Promise<Result>,
): Promise<Result | null> {
  takeBackToast(unmergedName(cardId));
  return onceAtATime(completionName(cardId), complete);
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
