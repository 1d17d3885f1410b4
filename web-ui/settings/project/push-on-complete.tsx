/*
 * A switch for pushing to origin when a card is completed. It shows as on only if the stored value
 * is exactly true, so a project that has never saved this setting appears as off and doesn't look
 * as if it pushes.
 */
import { SavedSwitch } from "../dialog/saved-switch.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function PushOnComplete({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  return (
    <SavedSwitch
      checked={project.pushOnComplete === true}
      onSave={(pushOnComplete) => change({ pushOnComplete })}
      label="Push to origin when a card is completed"
      hint="Off unless you turn it on. When on, completing a card fetches its base branch first and pushes it after merging, Finish pushes the card's own branch, and the board shows a notice while it stays on. When off, completion merges into the local branch as it stands and the card view hides Finish. This setting applies on this computer only."
    />
  );
}
