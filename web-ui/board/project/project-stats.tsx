import { dialogOnDemand } from "../../shell/on-demand.js";

/** For the team's admins. */
export const ProjectStatsDialog = dialogOnDemand(() =>
  import("./project-stats-dialog.js").then((file) => file.ProjectStatsDialog),
);
