import { useEffect, useRef } from "react";
import { rpc } from "../../../kit/rpc.js";
import { useWhoami } from "../../cloud-user.js";

const CONFIG_POLL_MS = 30_000;

/** Opens the first steps for somebody who has nothing here yet. Returns whether this is the whole platform. */
export function useFirstRun(onGetStarted: () => void): boolean {
  const projects = rpc.project.list.useQuery().data;
  const config = rpc.config.get.useQuery(undefined, {
    // A sign-in elsewhere brings the token.
    refetchInterval: ({ state }) => (state.data?.mintedTokens.brain ? false : CONFIG_POLL_MS),
  }).data;
  const me = useWhoami().data;
  const isPlatform = me?.isPlatform !== false;
  const wasOffered = useRef(false);
  const isFirstRun =
    !!projects && !!config && !!me && isPlatform && projects.length === 0 && !config.getStartedDismissed;
  useEffect(() => {
    if (!isFirstRun || wasOffered.current) return;
    wasOffered.current = true;
    onGetStarted();
  }, [isFirstRun, onGetStarted]);
  return isPlatform;
}
