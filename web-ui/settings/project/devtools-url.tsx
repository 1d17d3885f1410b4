/*
 * Edits the address that Claude opens by default when it uses chrome-devtools in this project, and
 * saves it to the project's record. `isWholeAddress` goes along as the check for whether the typed
 * text is a complete address.
 */
import { isWholeAddress } from "../../../common/web-address.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { projectText } from "../../shell/saved-settings.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function DevtoolsUrl({ project }: ProjectGroupProps) {
  const save = useProjectChange(project);
  // An emptied field is saved as null, so the project then has no default address.
  const changeOf = (url: string) => ({ chromeDevtoolsUrl: url || null });
  return (
    <SavedField
      label="Default Chrome DevTools test URL"
      type="url"
      placeholder="https://staging.example.com"
      hint="Claude is told to navigate here by default when using chrome-devtools — saves typing the URL into every task."
      stored={project.chromeDevtoolsUrl ?? ""}
      {...projectText(project.id, "devtoolsUrl", { changeOf, save, isWhole: isWholeAddress })}
    />
  );
}
