import { createHash } from "node:crypto";
import type { Proposal } from "../../../../common/cowork/plans/proposal.js";
import { textOfOffer } from "../../../../common/cowork/plans/published-proposal.js";

/**
 * Returns an id that changes whenever the offer does. The client's page contains it, so that we can recognize an
 * outdated page even if the browser has translated its texts.
 */
export function editionOf(offer: Proposal): string {
  return createHash("sha256").update(textOfOffer(offer)).digest("hex").slice(0, 16);
}
