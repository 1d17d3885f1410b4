/*
 * Mirrors the dialog queue into React state and renders its first request as a dialog. The
 * dialog's answer goes to `resolveDialog`, which settles the promise of whoever asked and shortens
 * the queue, so the next request appears.
 */
import { useEffect, useState } from "react";
import { ConfirmDialog } from "./confirm-dialog.js";
import { type DialogRequest, resolveDialog, subscribeDialogs } from "./dialog-queue.js";
import { PromptDialog } from "./prompt-dialog.js";

/** Shows the questions of `confirmDialog` and `promptDialog`, one at a time. Mounted once for the page. */
export function DialogHost() {
  const [queue, setQueue] = useState<readonly DialogRequest[]>([]);
  useEffect(() => subscribeDialogs(setQueue), []);
  const request = queue[0];
  if (!request) return null;
  const { id, message } = request;
  if (request.kind === "confirm") {
    const { danger = false, ...texts } = request.opts;
    return (
      <ConfirmDialog
        key={id}
        {...texts}
        message={message}
        danger={danger}
        onConfirm={() => resolveDialog(id, true)}
        onCancel={() => resolveDialog(id, false)}
      />
    );
  }
  // The `key` gives each request its own component instance, so no state carries over from one
  // prompt to the next.
  return (
    <PromptDialog
      key={id}
      {...request.opts}
      label={message}
      onConfirm={(value) => resolveDialog(id, value)}
      onCancel={() => resolveDialog(id, null)}
    />
  );
}
