import { onceAtATime, useIsUnderWay, useUnderWay } from "../under-way.js";

const COMPLETING = "complete ";
const LOGGING = "log time ";

/** Null when a completion of that card is under way already: it tells its own outcome. */
export function whileCompleting<Result>(
  cardId: string,
  complete: () => Promise<Result>,
): Promise<Result | null> {
  return onceAtATime(COMPLETING + cardId, complete);
}

/** "Completing…", on whatever screen it began. */
export function useIsCompleting(cardId: string): boolean {
  return useIsUnderWay(COMPLETING + cardId);
}

export function whileLoggingTime<Result>(cardId: string, ask: () => Promise<Result>): Promise<Result | null> {
  return onceAtATime(LOGGING + cardId, ask);
}

/** The cards whose time is being asked for: they stay where they are meanwhile, whatever the polls say. */
export function useCardsLoggingTime(): readonly string[] {
  return useUnderWay(LOGGING);
}
