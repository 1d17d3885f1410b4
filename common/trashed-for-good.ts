import type { Card } from "./records/board.js";

/** How long a card in the trash can still be restored with everything that it had. */
const TRASH_GRACE_MS = 24 * 60 * 60_000;

export function isTrashedForGood({ trashedAt }: Pick<Card, "trashedAt">, now: number): boolean {
  return typeof trashedAt !== "number" || now - trashedAt >= TRASH_GRACE_MS;
}
