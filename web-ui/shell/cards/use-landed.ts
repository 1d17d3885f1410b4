import { rpc } from "../../kit/rpc.js";
import type { Landed } from "./types.js";

const FRESH_MS = 60_000;
const POLL_MS = 300_000;

/** The cards whose work came into the base branch by another way. */
export function useLanded(): Readonly<Record<string, Landed>> | undefined {
  return rpc.session.landedUpstream.useQuery(undefined, { staleTime: FRESH_MS, refetchInterval: POLL_MS })
    .data;
}
