import { SavedField } from "../../kit/forms/saved-field.js";
import type { ProjectGroupProps } from "./groups.js";
import { projectTexts, useProjectChange } from "./project-changes.js";

export default function E2eDefaults({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  return (
    <div className="flex flex-col gap-4">
      <SavedField
        label="Production URL"
        type="url"
        placeholder="https://app.example.com"
        stored={project.e2eProductionUrl ?? ""}
        onSave={(url) => change({ e2eProductionUrl: url || null })}
      />
      <SavedField
        label="Critical paths (one per line)"
        isMultiline
        placeholder={"Login → dashboard\nCreate invoice\nRun payroll"}
        stored={project.e2eCriticalPaths ?? ""}
        text={projectTexts.textOf(`${project.id}/paths`, { isMerged: true })}
        onSave={(paths, began) =>
          change({ e2eCriticalPaths: paths || null, began: { e2eCriticalPaths: began } })
        }
      />
      <p className="text-label text-faint">
        {
          "Seeds the E2E Test template every time it's applied. Substituted for {{productionUrl}} and {{criticalPaths}} in the prompt."
        }
      </p>
    </div>
  );
}
