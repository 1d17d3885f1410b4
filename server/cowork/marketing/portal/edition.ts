import { createHash } from "node:crypto";
import type { Proposal } from "../../../../common/cowork/plans/proposal.js";
import { textOfOffer } from "../../../../common/cowork/plans/published-proposal.js";

/**
 * Returns an id that changes with each change of the offer. The page contains it, because browsers may translate the
 * texts, which then can't be compared.
 */
export function editionOf(offer: Proposal): string {
  return createHash("sha256").update(textOfOffer(offer)).digest("hex").slice(0, 16);
}
