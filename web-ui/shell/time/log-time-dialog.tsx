import { dialogOnDemand } from "../on-demand.js";
import type { LogTimeDialogProps } from "./types.js";

/** Loaded when the user first has time to log. */
const LoadedDialog = dialogOnDemand<LogTimeDialogProps & { onClose: () => void }>(() =>
  import("./tracker-form.js").then((file) => file.TrackerForm),
);

export function LogTimeDialog(props: LogTimeDialogProps) {
  return <LoadedDialog {...props} onClose={props.onCancel} />;
}
