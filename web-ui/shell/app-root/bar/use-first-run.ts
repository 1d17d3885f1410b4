import { useEffect, useEffectEvent } from "react";
import { rpc } from "../../../kit/rpc.js";
import { useWhoami } from "../../cloud-user.js";
import { pageCache } from "../../page-cache.js";

const CONFIG_POLL_MS = 30_000;

/**
 * Whether the first steps were already offered since the page was loaded. Not a state of the hook, because the bar is
 * mounted again when the mode changes.
 */
let wasOffered = false;

/**
 * Opens the first steps once if `mayOpen` is set and the user has no projects yet and hasn't dismissed them. Returns
 * false, and opens nothing, if this machine's cloud isn't the team platform.
 */
export function useFirstRun(mayOpen: boolean, onGetStarted: () => void): boolean {
  const projects = rpc.project.list.useQuery().data;
  const config = rpc.config.get.useQuery(undefined, {
    // Polls until there is a token, because the user may sign in outside of this page.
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
    // Load the list again, because the cached one may be older than the user's first project.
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
