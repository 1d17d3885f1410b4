/*
 * Two text fields hold a project's defaults for end-to-end tests. Each one turns its text into a
 * change of a single project field, and both save through the same project change function.
 */
import { isWholeAddress } from "../../../common/web-address.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { projectText } from "../../shell/saved-settings.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function E2eDefaults({ project }: ProjectGroupProps) {
  const save = useProjectChange(project);
  // An emptied field is saved as null, which removes the stored value: "" becomes {
  // e2eProductionUrl: null }, and the field then shows that null as "" again. The paths below work
  // the same way.
  const urlOf = (url: string) => ({ e2eProductionUrl: url || null });
  const pathsOf = (paths: string) => ({ e2eCriticalPaths: paths || null });
  return (
    <div className="flex flex-col gap-4">
      <SavedField
        label="Production URL"
        type="url"
        placeholder="https://app.example.com"
        stored={project.e2eProductionUrl ?? ""}
        {...projectText(project.id, "productionUrl", { changeOf: urlOf, save, isWhole: isWholeAddress })}
      />
      <SavedField
        label="Critical paths (one per line)"
        isMultiline
        placeholder={"Login → dashboard\nCreate invoice\nRun payroll"}
        stored={project.e2eCriticalPaths ?? ""}
        {...projectText(project.id, "paths", { changeOf: pathsOf, save })}
      />
      <p className="text-label text-faint">
        {
          "Seeds the E2E Test template every time it's applied. Substituted for {{productionUrl}} and {{criticalPaths}} in the prompt."
        }
      </p>
    </div>
  );
}
