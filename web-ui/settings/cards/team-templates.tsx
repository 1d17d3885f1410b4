/*
 * Shows the team's shared templates, which admins can create, edit, delete and restore, and others
 * can open read-only. Which template is open is local state, while the templates come from the
 * query's cache. The dialog and the list pass changes to `useTemplateChanges`, which sends them
 * and refreshes that cache, so the section shows the result without updating anything itself. With
 * sync off, nothing is requested and a note takes the place of the list.
 */
import { useState } from "react";
import { isCloudEnabled } from "../../../common/cloud-enabled.js";
import { normalizeTemplate, type TaskTemplate } from "../../../common/task-template.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { CloudOff } from "../../shell/cloud-off.js";
import { useWhoami } from "../../shell/cloud-user.js";
import { ReadState } from "../../shell/read-state.js";
import type { ConfigView } from "../dialog/panes.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { TemplateDialog } from "./template-editor.js";
import { TemplateList } from "./template-list.js";
import { teamTemplates, useTemplateChanges } from "./template-store.js";

/** The team's own templates. Everybody sees them, and admins can change them. */
export function TeamTemplatesSection({ config }: { config: ConfigView }) {
  const isConnected = isCloudEnabled(config);
  // Stays false while the user's identity is loading or if it can't be read, so the section starts
  // out read-only.
  const isAdmin = useWhoami().data?.isAdmin === true;
  // Without retries, a failure shows its message after the first attempt instead of leaving the
  // user waiting.
  const list = rpc.teamTemplates.list.useQuery(undefined, {
    enabled: isConnected,
    retry: false,
    select: (templates) => templates.map(normalizeTemplate),
  });
  const changes = useTemplateChanges(teamTemplates);
  // Null means that the dialog is closed, "new" that it creates a template, and a template that it
  // edits or shows this one.
  const [edited, edit] = useState<TaskTemplate | "new" | null>(null);
  // Prefers the list's current version over the one that was clicked, so a refetch reaches the
  // open dialog. If the template is no longer in the list, the clicked one remains. For "new" the
  // result is null, which makes `changes.save` create instead of update.
  const template = edited === "new" ? null : (list.data?.find(({ id }) => id === edited?.id) ?? edited);
  return (
    <SettingsSection
      title="Team templates"
      hint={
        isAdmin
          ? "Admin-curated: every teammate sees these; only admins can add, edit, or delete."
          : "Admin-curated, read-only. Ask a workspace admin to add or change these."
      }
      action={
        isAdmin &&
        isConnected && (
          <>
            {list.data?.length === 0 && <RestoreButton />}
            <Button type="button" size="sm" onClick={() => edit("new")}>
              + New template
            </Button>
          </>
        )
      }
    >
      {isConnected ? (
        <ReadState
          query={list}
          failure={(sentence) => `Couldn't load the team template library (${sentence.replace(/\.$/, "")}).`}
        >
          {(templates) => (
            <TemplateList
              scope="team"
              templates={templates}
              isReadOnly={!isAdmin}
              onEdit={edit}
              onDelete={(id) => void changes.remove(id)}
              deletingId={changes.deletingId}
            />
          )}
        </ReadState>
      ) : (
        <p className="note-width text-muted">
          <CloudOff>
            Voxbury sync is off. Enable it in Settings → Connections → Voxbury to use the shared team template
            library. Built-in templates still show up in New Task as a fallback.
          </CloudOff>
        </p>
      )}
      {edited && (
        <TemplateDialog
          scope="team"
          title={isAdmin ? (template ? "Edit team template" : "New team template") : "Team template"}
          template={template}
          isReadOnly={!isAdmin}
          isSaving={changes.isSaving}
          onSave={(input, began) => changes.save(template, input, began)}
          onClose={() => edit(null)}
        />
      )}
    </SettingsSection>
  );
}

/**
 * Offered for a loaded, empty list. While the list is loading or has failed, its length is
 * undefined and the button stays hidden.
 */
function RestoreButton() {
  const cache = rpc.useUtils();
  const restoring = useAction(rpc.teamTemplates.seedBuiltins, {
    onDone: ({ seeded }) => {
      showToast(describeRestored(seeded), "success");
      // The refetched list contains the restored templates, and as it is no longer empty, this
      // button disappears.
      return cache.teamTemplates.list.invalidate();
    },
    onFailed: (error) => showToast(`Restore failed: ${errorSentence(error)}`, "error"),
  });
  return (
    <Button
      type="button"
      size="sm"
      variant="ghost"
      disabled={restoring.isBusy}
      onClick={() => restoring.run(undefined)}
    >
      {restoring.isBusy ? "Restoring…" : "Restore built-in templates"}
    </Button>
  );
}

function describeRestored(count: number): string {
  // The library can have been filled since this page loaded its empty list, so zero is a normal
  // outcome. A count of 1 gives "1 built-in template", 3 gives "3 built-in templates".
  if (count === 0) return "Team library already has templates, nothing restored.";
  return `Restored ${count} built-in ${count === 1 ? "template" : "templates"}.`;
}
