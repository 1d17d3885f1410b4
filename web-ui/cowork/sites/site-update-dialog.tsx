/*
 * Collects the site, the instructions and the documents for an update of a live site, and starts
 * it. The fields are in a draft kept under a key outside the component: `useUpdateDraft` reads it,
 * edits go through `keepDraft`, and `startUpdate` receives it. A workflow opens the dialog with a
 * draft looked up by site, an item opens it with a draft made from the item's input. The list of
 * deployed sites decides what can be chosen and whether the choice can be started.
 */
import { useId, useState } from "react";
import { EXAMPLE_ACCEPT } from "../../../common/designs/uploads.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { emptyListText, readFailureText } from "../../kit/read-failure.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { ChosenFile } from "../chosen-file.js";
import type { ItemViewProps } from "../item-views.js";
import { useStartFailure } from "../start-work.js";
import type { WorkflowProps } from "../workflows.js";
import { deployedSites, siteOption, updateObstacle } from "./site-options.js";
import {
  addDocument,
  draftOfInput,
  dropDraft,
  findDraftKey,
  firstDraft,
  keepDraft,
  startUpdate,
  type UpdateDraft,
  useUpdateDraft,
} from "./update-draft.js";

interface SiteUpdateDialogProps {
  onClose: () => void;
  initialSiteId?: string;
  /** A request that failed to start, or is still starting. */
  item?: ItemViewProps["item"];
}

/**
 * `opened` is also the key, so another value mounts a new dialog. Otherwise the states set at
 * mount would keep the draft of the site opened before.
 */
export function SiteUpdateWorkflow({ opened, onClose }: WorkflowProps) {
  return <SiteUpdateDialog key={opened} initialSiteId={opened} onClose={onClose} />;
}

/** Asks the user what an agent should change on a client's live site. */
export function SiteUpdateDialog({ onClose, initialSiteId, item }: SiteUpdateDialogProps) {
  // Stays the same for as long as the dialog is mounted, so that edits, uploads and the start all
  // concern one draft.
  const [draftKey] = useState(() => item?.id ?? findDraftKey(initialSiteId));
  const [first] = useState(() => (item ? draftOfInput(item.input) : firstDraft(initialSiteId ?? null)));
  const { draft, isChanged, isUploading, isStarting } = useUpdateDraft(draftKey, first);
  // Merges the changed fields into the draft of this render. `change({ siteId: "7" })` keeps the
  // instructions and the documents.
  const change = (typed: Partial<UpdateDraft>) => keepDraft(draftKey, { ...draft, ...typed });
  const sites = rpc.coworker.listDeployedSites.useQuery(undefined, { ...cloudRead, retry: false });
  const deployed = deployedSites(sites.data ?? []);
  // Undefined while the list loads, or if the draft's site isn't among the deployed ones. The
  // select then shows no choice and the start is disabled, but the draft keeps its `siteId`.
  const site = deployed.find(({ id }) => id === draft.siteId);
  const obstacle = site && updateObstacle(site);
  // An item that hasn't failed is still starting, even if this dialog didn't start it. A failed
  // one can be started again.
  const isUnderWay = isStarting || (item !== undefined && item.status !== "failed");
  // Instructions that consist only of spaces count as empty. An upload blocks the start, because
  // its document may not be in the draft yet.
  const mayStart = site && !obstacle && draft.instructions.trim() !== "" && !isUploading && !isUnderWay;
  const isShown = useIsShown();
  const { failure, reportFailure } = useStartFailure();
  const start = async () => {
    // Clears the message of an earlier attempt, so that it doesn't stay next to "Starting...".
    reportFailure("");
    // The user may have left the dialog during the wait, and `onClose` must not run for a dialog
    // that is no longer shown. After a failure it stays open with the draft and the message.
    if ((await startUpdate(draftKey, draft, reportFailure)) && isShown()) onClose();
  };
  const typed = {
    isChanged,
    startsSomething: true,
    clashes: {},
    discard: () => dropDraft(draftKey),
    // Has nothing to do, because `clashes` is always empty here.
    insist() {},
  };
  return (
    <Modal
      open
      size="lg"
      title="Update a live site"
      onClose={onClose}
      footer={
        <DialogFooter onCancel={onClose}>
          {!isUnderWay && <UnsavedMark draft={typed} />}
          <Button type="button" variant="primary" disabled={!mayStart} onClick={() => void start()}>
            {isUnderWay ? "Starting..." : "Start update"}
          </Button>
        </DialogFooter>
      }
    >
      <div className="flex flex-col gap-5 pb-2">
        <Failure>{failure || item?.error}</Failure>
        <div className="flex flex-col gap-1.5">
          <Field label="Site" hint="Only sites the registry lists as deployed can be updated.">
            <SearchableSelect
              value={site ? site.id : null}
              options={deployed.map(siteOption)}
              loading={sites.isPending}
              placeholder="Select a site..."
              searchPlaceholder="Search by name or client..."
              emptyLabel={emptyListText(sites, "No matching site")}
              onChange={(siteId) => change({ siteId })}
            />
          </Field>
          {site?.liveUrl && <p className="text-muted wrap-anywhere">{site.liveUrl}</p>}
          {obstacle && (
            <p className="text-warn wrap-anywhere">
              <TextWithSettingsPaths>{obstacle}</TextWithSettingsPaths>
            </p>
          )}
          <Failure>
            {sites.isError && !sites.data
              ? `Couldn't load the site registry — check Settings → Connections → Voxbury. ${readFailureText(sites.error)}`
              : null}
          </Failure>
          {sites.data && deployed.length === 0 && (
            <p className="text-muted">No deployed sites yet. Deploy or register one in the Sites screen.</p>
          )}
        </div>
        <Field label="What should change?">
          <Textarea
            rows={6}
            value={draft.instructions}
            placeholder="Replace the team photos on the About page, add a Financing page linked from the main nav, and update the phone number in the footer."
            onChange={({ target }) => change({ instructions: target.value })}
          />
        </Field>
        <Documents
          documents={draft.documents}
          isUploading={isUploading}
          onAdd={(file) => void addDocument(draftKey, draft, file)}
          onRemove={(removed) =>
            change({ documents: draft.documents.filter((document) => document !== removed) })
          }
        />
      </div>
    </Modal>
  );
}

/** Shows a request that has no card yet. */
export function SiteUpdateItemView({ item, onClose }: ItemViewProps) {
  // No site is passed, because the item's input already fills the draft.
  return <SiteUpdateDialog item={item} onClose={onClose} />;
}

type Document = UpdateDraft["documents"][number];

interface DocumentsProps {
  documents: readonly Document[];
  isUploading: boolean;
  onAdd: (file: File) => void;
  onRemove: (document: Document) => void;
}

/**
 * Takes one file at a time: the choice is disabled during an upload, and only the first file of a
 * selection is used. If the selection is empty, `file` is undefined and nothing is added.
 * `onRemove` gets the same object that is in `documents`, which matters because the dialog removes
 * it by identity, not by `uploadId`.
 */
function Documents({ documents, isUploading, onAdd, onRemove }: DocumentsProps) {
  const hintId = useId();
  return (
    <fieldset aria-describedby={hintId} className="flex min-w-0 flex-col items-start gap-2">
      <legend className="mb-1.5 text-label font-medium text-muted">
        Documents from the client (optional)
      </legend>
      {documents.map((document) => (
        <ChosenFile
          key={document.uploadId}
          filename={document.filename}
          removeLabel={`Remove ${document.filename}`}
          onRemove={() => onRemove(document)}
        />
      ))}
      <FileChoice
        label="Choose a file"
        accept={EXAMPLE_ACCEPT}
        disabled={isUploading}
        onFiles={([file]) => file && onAdd(file)}
      />
      <p id={hintId} className="text-label text-faint">
        {isUploading ? "Uploading..." : "New copy, photos, a PDF of the changes — one file at a time."}
      </p>
    </fieldset>
  );
}
