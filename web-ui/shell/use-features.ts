import { cloudRead, rpc } from "../kit/rpc.js";
import type { PageFeature } from "./app-modes.js";

const FRESH_MS = 60_000;

/** Undefined until the features are loaded. Until then, all of them count as on. */
export function useFeatures(): readonly PageFeature[] | undefined {
  return rpc.capabilities.features.useQuery(undefined, { ...cloudRead, staleTime: FRESH_MS }).data?.features;
}
