import { skipToken } from "@tanstack/react-query";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcInputs, rpc } from "../../kit/rpc.js";

const FRESH_MS = 15_000;

/**
 * The options for queries about which trackers are set up. They are polled, because another window may add or remove a
 * key.
 */
export const WATCHED = { staleTime: 0, refetchInterval: 5_000 };

type Tracker = RpcInputs["time"]["trackerStatus"]["tracker"];

/** Whether the service refuses the saved key, so that no time can be logged there. */
export function useIsRefused(tracker: Tracker | null): boolean {
  const { data } = rpc.time.trackerStatus.useQuery(tracker ? { tracker } : skipToken, {
    staleTime: FRESH_MS,
  });
  return tracker !== null && data?.state === "refused";
}

/** Returns what is wrong with the saved key. Null if no problem is known. */
export function useKeyTrouble(tracker: Tracker): string | null {
  const { data, error } = rpc.time.trackerStatus.useQuery({ tracker }, { staleTime: FRESH_MS });
  if (error) return errorSentence(error);
  return data?.state === "refused" || data?.state === "unreachable" ? data.text : null;
}

/** Shows whether the service accepts the saved key. */
export function TrackerStatus({ tracker }: { tracker: Tracker }) {
  const { data } = rpc.time.trackerStatus.useQuery({ tracker }, { staleTime: FRESH_MS });
  const trouble = useKeyTrouble(tracker);
  return (
    <span role="status" className={trouble ? "text-warn" : undefined}>
      {trouble ?? data?.text ?? "Checking…"}
    </span>
  );
}
