import { useEffect, useState } from "react";
import { ConfirmDialog } from "./confirm-dialog.js";
import { type DialogRequest, resolveDialog, subscribeDialogs } from "./dialog-queue.js";
import { PromptDialog } from "./prompt-dialog.js";

/** Shows the oldest question of `confirmDialog` and `promptDialog`. Mounted once for the page. */
export function DialogHost() {
  const [queue, setQueue] = useState<readonly DialogRequest[]>([]);
  useEffect(() => subscribeDialogs(setQueue), []);
  const request = queue[0];
  if (!request) return null;
  const { id, message } = request;
  if (request.kind === "confirm") {
    const { title = "Confirm", danger = false, ...labels } = request.opts;
    return (
      <ConfirmDialog
        key={id}
        {...labels}
        title={title}
        message={message}
        danger={danger}
        onConfirm={() => resolveDialog(id, true)}
        onCancel={() => resolveDialog(id, false)}
      />
    );
  }
  const { title = "Prompt", ...rest } = request.opts;
  return (
    <PromptDialog
      key={id}
      {...rest}
      title={title}
      label={message}
      onConfirm={(value) => resolveDialog(id, value)}
      onCancel={() => resolveDialog(id, null)}
    />
  );
}
