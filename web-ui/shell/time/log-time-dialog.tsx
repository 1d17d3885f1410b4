import { dialogOnDemand } from "../on-demand.js";
import type { TeamworkLogTimeDialogProps } from "./teamwork-log-time-dialog.js";

/** Fetched when somebody first has time to log. */
const LoadedDialog = dialogOnDemand<TeamworkLogTimeDialogProps & { onClose: () => void }>(() =>
  import("./teamwork-log-time-dialog.js").then((file) => file.TeamworkLogTimeDialog),
);

export function LogTimeDialog(props: TeamworkLogTimeDialogProps) {
  return <LoadedDialog {...props} onClose={props.onCancel} />;
}
