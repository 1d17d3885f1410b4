import { cloudRead, rpc } from "../../kit/rpc.js";

export const REVIEWS_POLL_MS = 60_000;

/**
 * The live sites that clients review, with their links. A colleague, or another window, can make a new link at any time,
 * and the one before is dead then.
 */
export function useReviewSites() {
  const options = { ...cloudRead, refetchInterval: REVIEWS_POLL_MS, refetchOnWindowFocus: "always" } as const;
  return rpc.reviewSites.list.useQuery(undefined, options);
}
