/*
 * A switch for syncing a project's memories. It shows as on unless the stored value is exactly
 * false, so a project that has never saved this setting appears as on.
 */
import { SavedSwitch } from "../dialog/saved-switch.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function MemorySync({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  return (
    <SavedSwitch
      checked={project.syncSkerrow !== false}
      onSave={(syncSkerrow) => change({ syncSkerrow })}
      label="Sync this project's memories to shared memory"
      hint="When enabled, this project's memories are sent to shared Voxbury memory each time Plenara starts. Personal, user and feedback memories stay on this machine."
    />
  );
}
