import { dialogOnDemand } from "../../shell/on-demand.js";

/** Only show this to the team's admins. */
export const ProjectStatsDialog = dialogOnDemand(() =>
  import("./project-stats-dialog.js").then((file) => file.ProjectStatsDialog),
);
