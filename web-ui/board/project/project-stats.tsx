import { dialogOnDemand } from "../../shell/on-demand.js";

/** Only for the team's admins. */
export const ProjectStatsDialog = dialogOnDemand(() =>
  import("./project-stats-dialog.js").then((file) => file.ProjectStatsDialog),
);
