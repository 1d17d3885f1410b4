/*
 * Connects the list of projects to the server and to the dialog for adding one. The list reports
 * what the user wants, and this pane starts the removal or opens the wizard. After an addition,
 * the new id is kept so that the list can mark that project.
 */
import { useState } from "react";
import { rpc } from "../../kit/rpc.js";
import { dialogOnDemand } from "../../shell/on-demand.js";
import { ReadState } from "../../shell/read-state.js";
import { useProjectRemoval } from "../dialog/use-project-removal.js";
import { ProjectsSettingsList } from "./projects-settings-list.js";

/**
 * The wizard's code is imported on demand, apart from the code of this pane.
 */
const ProjectSetupWizard = dialogOnDemand(() =>
  import("../add-project/project-setup-wizard.js").then((file) => file.ProjectSetupWizard),
);

/** Lists all projects on this machine, each with its settings. */
export default function ProjectsPane() {
  const cache = rpc.useUtils();
  const projects = rpc.project.list.useQuery();
  const removal = useProjectRemoval();
  const [isAdding, setAdding] = useState(false);
  // Stays set until another project is added or the pane unmounts.
  const [added, setAdded] = useState<string | null>(null);
  return (
    <>
      <ReadState query={projects}>
        {(list) => (
          <ProjectsSettingsList
            projects={list}
            added={added}
            refusalOf={removal.refusalOf}
            onRemove={(project) => void removal.remove(project)}
            onAdd={() => setAdding(true)}
          />
        )}
      </ReadState>
      {isAdding && (
        <ProjectSetupWizard
          onClose={() => setAdding(false)}
          onDone={(id) => {
            setAdding(false);
            setAdded(id);
            // The new project's card appears, already marked as new, when the reloaded list
            // contains the id set above.
            void cache.project.list.invalidate();
          }}
        />
      )}
    </>
  );
}
