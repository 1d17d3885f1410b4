import { type CardStatuses, statusOfItem, useCardStatuses } from "./cowork-cards.js";
import { type CoworkItem, useCoworkStates } from "./cowork-items.js";

const NO_ITEMS: readonly Pick<CoworkItem, "links">[] = [];

/** Returns how many Cowork items wait for the user. Null until that is known. */
export function useWaitingWork(pollMs: number): number | null {
  const items = useCoworkStates({ pollMs }).data;
  const statuses = useCardStatuses(items ?? NO_ITEMS, pollMs);
  return items ? countWaiting(items, statuses) : null;
}

/** Counts the items that can't continue without the user. */
export function countWaiting(
  items: readonly Pick<CoworkItem, "status" | "archived" | "links">[],
  statuses: CardStatuses = {},
): number {
  const waiting = items.filter(
    (item) => !item.archived && ["needs-you", "stalled", "failed"].includes(statusOfItem(item, statuses)),
  );
  return waiting.length;
}
