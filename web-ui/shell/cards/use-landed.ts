import { rpc } from "../../kit/rpc.js";
import type { Landed } from "./types.js";

const FRESH_MS = 60_000;
const POLL_MS = 300_000;

/** Returns the cards whose work reached the base branch other than by completing them. */
export function useLanded(): Readonly<Record<string, Landed>> | undefined {
  return rpc.session.landedUpstream.useQuery(undefined, { staleTime: FRESH_MS, refetchInterval: POLL_MS })
    .data;
}
