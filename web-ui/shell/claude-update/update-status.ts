import { type RpcOutputs, rpc } from "../../kit/rpc.js";

export type ClaudeUpdateStatus = RpcOutputs["claudeUpdate"]["status"];

const POLL_MS = 60 * 60 * 1000;

/** One answer for the whole page; undefined until one has come. */
export function useClaudeUpdateStatus(): ClaudeUpdateStatus | undefined {
  return rpc.claudeUpdate.status.useQuery(undefined, { refetchInterval: POLL_MS }).data;
}

/** Whether the user should hear of a newer agent program. */
export function isUpdatePending(
  status: Pick<ClaudeUpdateStatus, "updateAvailable" | "isDismissed" | "autoCheckEnabled"> | undefined,
): boolean {
  return !!status?.updateAvailable && !status.isDismissed && status.autoCheckEnabled;
}
