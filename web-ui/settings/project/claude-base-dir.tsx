/*
 * Lets the user pick the folder whose Claude configuration the project's sessions load, and saves
 * it to the project's record.
 */
import { projectText } from "../../shell/saved-settings.js";
import { FolderField } from "../machine/folder-field.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function ClaudeBaseDir({ project }: ProjectGroupProps) {
  const save = useProjectChange(project);
  // An emptied field is saved as null, which means inheriting the global folder. `stored` turns
  // null back into an empty text for display.
  const changeOf = (path: string) => ({ claudeBaseDir: path || null });
  return (
    <FolderField
      label="Claude base dir"
      isLabelHidden
      hint="Spawned sessions load this folder's CLAUDE.md / .claude config. Leave blank to inherit the global default."
      placeholder="(inherit global)"
      stored={project.claudeBaseDir ?? ""}
      {...projectText(project.id, "claudeBaseDir", { changeOf, save })}
    />
  );
}
