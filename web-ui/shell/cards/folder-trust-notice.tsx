import { skipToken } from "@tanstack/react-query";
import { Button } from "../../kit/button.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { showFolderTrustPrompt } from "../folder-trust-prompt.js";
import { StackedNotice } from "./notice-stack.js";

const FRESH_MS = 30_000;
const POLL_MS = 60_000;

/**
 * Says that a folder's own settings run programs, and lets the user review them. No agent can start in the folder until
 * the user allows them.
 */
export function FolderTrustNotice({ folder }: { folder: string | null | undefined }) {
  const { data } = rpc.trust.status.useQuery(folder ? { folder } : skipToken, {
    staleTime: FRESH_MS,
    retry: false,
    refetchInterval: ({ state }) => (state.status === "error" ? false : POLL_MS),
  });
  const reason = reasonOf(data);
  if (!folder || !reason) return null;
  return (
    <StackedNotice
      actions={
        <Button type="button" size="sm" onClick={() => showFolderTrustPrompt(folder)}>
          Review
        </Button>
      }
    >
      <strong className="font-medium">{reason}</strong>{" "}
      <span className="text-muted">Git is read-only and Claude won't start here until you allow it.</span>
    </StackedNotice>
  );
}

type TrustStatus = RpcOutputs["trust"]["status"];

function reasonOf(status: TrustStatus | undefined): string | null {
  if (status?.state === "not-allowed") return "This folder's settings run programs.";
  if (status?.state !== "changed") return null;
  // Only say "changed" if a setting has changed. After an update, Plenara may detect more in a folder than before, and
  // the user would search for a change that nobody made.
  return status.entries.some(({ mark }) => mark === "changed")
    ? "This folder's settings changed since you allowed it."
    : "This folder's settings run more than you have allowed.";
}
