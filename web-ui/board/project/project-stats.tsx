import { useState } from "react";
import { useWhoami } from "../../shell/cloud-user.js";
import { dialogOnDemand } from "../../shell/on-demand.js";
import { ToolButton } from "../toolbar/tool-button.js";

const ProjectStatsDialog = dialogOnDemand(() =>
  import("./project-stats-dialog.js").then((file) => file.ProjectStatsDialog),
);

export interface ProjectStatsButtonProps {
  slug: string;
  projectName: string;
  /** Whether the team cloud measures the project. */
  cloudSynced: boolean;
}

/** For the team's admins. */
export function ProjectStatsButton(props: ProjectStatsButtonProps) {
  const [isOpen, setOpen] = useState(false);
  if (!useWhoami().data?.isAdmin) return null;
  return (
    <>
      <ToolButton
        icon="list-check"
        label="Stats"
        title="Work, time, people and git history for this project"
        onClick={() => setOpen(true)}
      />
      {isOpen && <ProjectStatsDialog {...props} onClose={() => setOpen(false)} />}
    </>
  );
}
