import { optionsOf, Select } from "../../kit/select.js";
import { groupTemplates, type ScopedTemplate } from "./templates.js";

interface TemplateSelectProps {
  templates: readonly ScopedTemplate[];
  onChoose: (template: ScopedTemplate) => void;
}

/**
 * Doesn't show which template was selected, because a template only fills in the form, which the user can then change.
 */
export function TemplateSelect({ templates, onChoose }: TemplateSelectProps) {
  if (templates.length === 0) return null;
  return (
    <div className="flex w-104 max-w-full items-center gap-2">
      <span aria-hidden="true" className="text-label font-medium text-muted">
        Template
      </span>
      <Select
        aria-label="Template"
        value=""
        onChange={({ target }) => {
          const template = target.value === "" ? undefined : templates[Number(target.value)];
          if (template) onChoose(template);
        }}
      >
        <option value="">-- Start from scratch or pick a template --</option>
        {groupTemplates(templates).map(({ name, options }) => {
          const rows = optionsOf(options);
          if (name === null) return rows;
          return (
            <optgroup key={name} label={name}>
              {rows}
            </optgroup>
          );
        })}
      </Select>
    </div>
  );
}
