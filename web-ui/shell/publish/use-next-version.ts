import { skipToken } from "@tanstack/react-query";
import { isClientSlug } from "../../../common/designs/slugs.js";
import { rpc } from "../../kit/rpc.js";

const FRESH_MS = 60_000;

interface NextVersion {
  /** The address below which designs are published. Undefined if publishing is off. */
  designsPublicUrl: string | undefined;
  nextVersion: number;
}

/**
 * Returns the next version number. Versions are counted per client and not per card, because the client may have seen
 * designs of other cards.
 */
export function useNextVersion(
  currentVersion: number | undefined,
  asksForClient: boolean,
  typedClient: string,
): NextVersion {
  const clientSlug = typedClient.trim();
  const isAsked = asksForClient && isClientSlug(clientSlug);
  const answer = rpc.board.nextClientVersion.useQuery(isAsked ? { clientSlug } : skipToken).data;
  const gates = rpc.connections.gates.useQuery(undefined, { staleTime: FRESH_MS }).data;
  return {
    designsPublicUrl: gates?.designsPublicUrl,
    nextVersion: answer?.version ?? (currentVersion ?? 0) + 1,
  };
}
