import { type RpcOutputs, rpc } from "../../kit/rpc.js";

export type ClaudeUpdateStatus = RpcOutputs["claudeUpdate"]["status"];

const POLL_MS = 60 * 60 * 1000;

/** Returns the installed and the latest version of Claude Code. Undefined until the server has responded. */
export function useClaudeUpdateStatus(): ClaudeUpdateStatus | undefined {
  return rpc.claudeUpdate.status.useQuery(undefined, { refetchInterval: POLL_MS }).data;
}

/** Returns whether to offer a newer version of Claude Code to the user. */
export function isUpdatePending(
  status: Pick<ClaudeUpdateStatus, "updateAvailable" | "isDismissed" | "autoCheckEnabled"> | undefined,
): boolean {
  return !!status?.updateAvailable && !status.isDismissed && status.autoCheckEnabled;
}
