import { cloudRead, rpc } from "../../kit/rpc.js";

export const REVIEWS_POLL_MS = 60_000;

/**
 * Returns the live sites that clients review, with their links. Polled, because a colleague or another window may
 * replace a link at any time, and the earlier one then stops working.
 */
export function useReviewSites() {
  const options = { ...cloudRead, refetchInterval: REVIEWS_POLL_MS, refetchOnWindowFocus: "always" } as const;
  return rpc.reviewSites.list.useQuery(undefined, options);
}
