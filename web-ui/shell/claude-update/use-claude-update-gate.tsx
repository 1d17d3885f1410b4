import { type ReactNode, useCallback, useEffect, useRef, useState } from "react";
import { rpc } from "../../kit/rpc.js";
import { ClaudeUpdateDialog } from "./claude-update-dialog.js";
import { type ClaudeUpdateStatus, isUpdatePending, useClaudeUpdateStatus } from "./update-status.js";

export interface ClaudeUpdateGate {
  /** True when the session may start, after a question if there is something to ask. */
  gate: () => Promise<boolean>;
  /** To be drawn by whoever calls the gate. */
  dialog: ReactNode;
  status: ClaudeUpdateStatus | undefined;
}

/** Stands before every start of an agent, so that nobody works for hours with an outdated one unasked. */
export function useClaudeUpdateGate(): ClaudeUpdateGate {
  const status = useClaudeUpdateStatus();
  const cache = rpc.useUtils();
  const [isAsking, setAsking] = useState(false);
  const waiting = useRef<((mayStart: boolean) => void) | null>(null);
  const isPending = isUpdatePending(status);

  const settle = useCallback((mayStart: boolean) => {
    waiting.current?.(mayStart);
    waiting.current = null;
  }, []);
  // Nobody can answer any more.
  useEffect(() => () => settle(false), [settle]);

  const gate = useCallback(() => {
    if (!isPending) return Promise.resolve(true);
    settle(false);
    setAsking(true);
    return new Promise<boolean>((resolve) => {
      waiting.current = resolve;
    });
  }, [isPending, settle]);
  const end = (mayStart: boolean) => {
    setAsking(false);
    settle(mayStart);
  };
  const dialog = isAsking && status && (
    <ClaudeUpdateDialog
      installedVersion={status.installedVersion}
      latestVersion={status.latestVersion}
      installMethod={status.installMethod}
      onProceed={() => {
        void cache.claudeUpdate.status.invalidate();
        end(true);
      }}
      onCancel={() => end(false)}
    />
  );
  return { gate, dialog, status };
}
