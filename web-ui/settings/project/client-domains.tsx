import { SavedField } from "../../kit/forms/saved-field.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function ClientDomains({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  return (
    <SavedField
      label="Client email domains"
      isLabelHidden
      placeholder="client.example, client-mail.example"
      hint="Used to auto-suggest which projects to pull knowledge from when drafting replies."
      stored={(project.clientDomains ?? []).join(", ")}
      onSave={(text) => change({ clientDomains: text.split(/[\s,]+/).filter(Boolean) })}
    />
  );
}
