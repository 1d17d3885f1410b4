/*
 * Edits a new or an existing WordPress site as a draft in a modal. fieldsOf turns the site into
 * form fields, SiteForm changes them through the draft, and recordOf turns them back into a record
 * for the server. After a successful save the cached site data is invalidated and the dialog
 * closes. After a failure it stays open for another try.
 */
import { useId, useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind, type DraftScope } from "../../kit/forms/drafts.js";
import { OwnDrafts } from "../../kit/forms/own-drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshSites } from "./refresh-sites.js";
import { fieldsOf, isComplete, recordOf, type SiteFields, type WordpressSite } from "./site-fields.js";
import { SiteForm } from "./site-form.js";

interface SiteEditorDialogProps {
  /** The site to edit. Null for a new one. */
  site: WordpressSite | null;
  onClose: () => void;
}

/**
 * hasSecret is set because the fields can contain passwords.
 */
const drafts = new DraftKind<SiteFields>("wordpress-site", { hasSecret: true });

/** Edits the address of a WordPress site, and how agents sign in there. */
export function SiteEditorDialog(props: SiteEditorDialogProps) {
  return <OwnDrafts>{(scope) => <OpenDialog {...props} scope={scope} />}</OwnDrafts>;
}

function OpenDialog({ site, onClose, scope }: SiteEditorDialogProps & { scope: DraftScope }) {
  // A site that doesn't exist yet has no id, so its draft goes by "new".
  const draft = useDraft(drafts, site?.id ?? "new", fieldsOf(site));
  const fields = draft.value;
  const [isSaving, setSaving] = useState(false);
  const formId = useId();
  const leave = async () => {
    if (await scope.confirmLeave()) onClose();
  };
  const save = async () => {
    // Guards the submit handler itself, besides the disabled button: no second save while one
    // runs, and none with incomplete fields.
    if (isSaving || !isComplete(fields)) return;
    setSaving(true);
    try {
      await draft.save(async (_changes, _from, { value, began }) => {
        // For an existing site, began holds the values that the edit started from, in the same
        // form as the record. A new site has none.
        const record = { ...recordOf(value, site), began: site ? recordOf(began, site) : undefined };
        const { rirorazSynced } = await server.sites.upsert.mutate(record, longCall);
        // Not treated as an error: the site itself is stored, so the user gets a warning and the
        // dialog still closes.
        if (!rirorazSynced)
          showToast("The site is saved, but riroraz' configuration could not be written.", "warn");
      });
      refreshSites();
      onClose();
    } catch (error) {
      showToast(errorSentence(error), "error");
      // Reset on failure alone, which enables the form again. After a success the dialog stays
      // busy until it is closed.
      setSaving(false);
    }
  };
  return (
    <Modal
      open
      size="lg"
      title={site ? "Edit site" : "Add site"}
      isBusy={isSaving}
      onClose={() => void leave()}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" disabled={isSaving} onClick={() => void leave()}>
            Cancel
          </Button>
          <Button type="submit" form={formId} variant="primary" disabled={isSaving || !isComplete(fields)}>
            {isSaving ? "Saving…" : "Save"}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <SiteForm fields={fields} isNew={!site} disabled={isSaving} onChange={draft.change} />
      </form>
    </Modal>
  );
}
