import { cloudRead, rpc } from "../kit/rpc.js";
import type { PageFeature } from "./app-modes.js";

const FRESH_MS = 60_000;

/**
 * Returns the team cloud's list of features. Undefined until it is loaded, and until then, all features count as on.
 */
export function useFeatures(): readonly PageFeature[] | undefined {
  return rpc.capabilities.features.useQuery(undefined, { ...cloudRead, staleTime: FRESH_MS }).data?.features;
}
