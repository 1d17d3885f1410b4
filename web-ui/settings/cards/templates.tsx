/*
 * Renders the template settings pane, with the personal templates above the team's. The personal
 * section reads its list with a query and hands it to the list component, whose edit and delete
 * callbacks come back here. Deleting goes straight to the change helper, while creating and
 * editing go through a dialog that one state value opens and closes.
 */
import { useState } from "react";
import type { TaskTemplate } from "../../../common/task-template.js";
import { Button } from "../../kit/button.js";
import { rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { TeamTemplatesSection } from "./team-templates.js";
import { TemplateDialog } from "./template-editor.js";
import { TemplateList } from "./template-list.js";
import { personalTemplates, useTemplateChanges } from "./template-store.js";

/** The prompts that "New Task" offers to start from. */
export default function TemplatesSettings({ config }: ConfiguredPaneProps) {
  return (
    <>
      <PersonalTemplatesSection />
      <TeamTemplatesSection config={config} />
    </>
  );
}

function PersonalTemplatesSection() {
  const templates = rpc.config.getTemplates.useQuery();
  const changes = useTemplateChanges(personalTemplates);
  // Null keeps the dialog closed, "new" opens it empty, and a template opens it for editing.
  const [edited, edit] = useState<TaskTemplate | "new" | null>(null);
  // Finds the edited template by id in the latest query data, so an open dialog follows a refetch.
  // If the id is no longer in the list, the copy from the click stays in use. For "new" the result
  // is null, which selects the title for a new template and is also what `changes.save` receives.
  const template = edited === "new" ? null : (templates.data?.find(({ id }) => id === edited?.id) ?? edited);
  return (
    <SettingsSection
      title="Personal templates"
      hint="Your own templates, stored locally, only visible to you."
      action={
        <Button type="button" size="sm" onClick={() => edit("new")}>
          + New template
        </Button>
      }
    >
      <ReadState query={templates}>
        {(list) => (
          <TemplateList
            scope="personal"
            templates={list}
            onEdit={edit}
            onDelete={(id) => void changes.remove(id)}
            deletingId={changes.deletingId}
          />
        )}
      </ReadState>
      {edited && (
        <TemplateDialog
          scope="personal"
          title={template ? "Edit personal template" : "New personal template"}
          template={template}
          isSaving={changes.isSaving}
          onSave={(input, began) => changes.save(template, input, began)}
          onClose={() => edit(null)}
        />
      )}
    </SettingsSection>
  );
}
