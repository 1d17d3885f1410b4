import { skipToken } from "@tanstack/react-query";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcInputs, rpc } from "../../kit/rpc.js";

const FRESH_MS = 15_000;

/** For what says which trackers are set up: another window may take a key away, or bring one. */
export const WATCHED = { staleTime: 0, refetchInterval: 5_000 };

type Tracker = RpcInputs["time"]["trackerStatus"]["tracker"];

/** Whether the service turns the saved key down, so that nothing reaches it. */
export function useIsRefused(tracker: Tracker | null): boolean {
  const { data } = rpc.time.trackerStatus.useQuery(tracker ? { tracker } : skipToken, {
    staleTime: FRESH_MS,
  });
  return tracker !== null && data?.state === "refused";
}

/** Null as long as nothing speaks against the saved key. */
export function useKeyTrouble(tracker: Tracker): string | null {
  const { data, error } = rpc.time.trackerStatus.useQuery({ tracker }, { staleTime: FRESH_MS });
  if (error) return errorSentence(error);
  return data?.state === "refused" || data?.state === "unreachable" ? data.text : null;
}

/** What the service says to the saved key, which nobody has tried since it was typed. */
export function TrackerStatus({ tracker }: { tracker: Tracker }) {
  const { data } = rpc.time.trackerStatus.useQuery({ tracker }, { staleTime: FRESH_MS });
  const trouble = useKeyTrouble(tracker);
  return (
    <span role="status" className={trouble ? "text-warn" : undefined}>
      {trouble ?? data?.text ?? "Checking…"}
    </span>
  );
}
