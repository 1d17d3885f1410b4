import { createHash } from "node:crypto";
import type { Proposal } from "../../../../common/cowork/plans/proposal.js";
import { textOfOffer } from "../../../../common/cowork/plans/published-proposal.js";

/** Another one for each change of what is offered. The page holds it, since browsers translate its texts. */
export function editionOf(offer: Proposal): string {
  return createHash("sha256").update(textOfOffer(offer)).digest("hex").slice(0, 16);
}
