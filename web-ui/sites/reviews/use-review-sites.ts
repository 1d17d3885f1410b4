import { cloudRead, rpc } from "../../kit/rpc.js";

/** The live sites that clients review, with their links. */
export function useReviewSites() {
  return rpc.reviewSites.list.useQuery(undefined, cloudRead);
}
