import type { Card } from "../../../common/records/board.js";
import { TtlCache } from "../../lib/ttl-cache.js";

const KEPT_MS = 60_000;

/** Each project's cards by the project's id, for the list of active sessions that is asked for every few seconds. */
export const activeSessionCards = new TtlCache<Readonly<Card>[]>(KEPT_MS);

/** For whoever changes a card in a way that the list should show at once. */
export function invalidateActiveSessionCards(projectId: string): void {
  activeSessionCards.invalidate(projectId);
}
