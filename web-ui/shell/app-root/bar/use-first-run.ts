import { useEffect, useEffectEvent } from "react";
import { rpc } from "../../../kit/rpc.js";
import { useWhoami } from "../../cloud-user.js";
import { pageCache } from "../../page-cache.js";

const CONFIG_POLL_MS = 30_000;

/** Once for each load of the page: the bar goes with a mode, and comes back with the next. */
let wasOffered = false;

/**
 * Opens the first steps for somebody who has nothing here yet, where they cover nothing that was asked for. Returns
 * whether this is the whole platform.
 */
export function useFirstRun(mayOpen: boolean, onGetStarted: () => void): boolean {
  const projects = rpc.project.list.useQuery().data;
  const config = rpc.config.get.useQuery(undefined, {
    // A sign-in elsewhere brings the token.
    refetchInterval: ({ state }) => (state.data?.mintedTokens.brain ? false : CONFIG_POLL_MS),
  }).data;
  const { data: me, isPending } = useWhoami();
  const isPlatform = me?.isPlatform !== false;
  const isFirstRun =
    !!projects &&
    !!config &&
    !isPending &&
    isPlatform &&
    projects.length === 0 &&
    !config.getStartedDismissed;
  const offer = useEffectEvent(onGetStarted);
  const isWanted = mayOpen && isFirstRun;
  useEffect(() => {
    if (!isWanted || wasOffered) return;
    let isCurrent = true;
    // The list may be older than the first project.
    const now = pageCache.project.list.fetch(undefined, { staleTime: 0 });
    now.then(
      ({ length }) => {
        if (!isCurrent || length > 0) return;
        wasOffered = true;
        offer();
      },
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [isWanted]);
  return isPlatform;
}
