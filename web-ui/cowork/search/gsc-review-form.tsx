/*
 * Shows the form for a search review and starts the review in the background. The fields live in
 * one draft, which the nested export reader gets too, so a spreadsheet that was read there goes
 * out with the same request. On start, `requestOf` turns the draft's value into that request. Only
 * the website URL has to be filled in.
 */
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Field } from "../../kit/field.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import type { AskedFormProps } from "../chip-screens.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { useFormStart } from "../start-work.js";
import { PerformanceExportReader } from "./performance-export-reader.js";
import { requestOf, useIsReadingExport, useReviewDraft } from "./review-draft.js";

const START = "search review";

/** Requests a review of how well a site does in search. */
export function GscReviewForm({ onBack, onClose, asked }: AskedFormProps) {
  // With `asked`, the fields of that earlier request are the initial values; without it, they are
  // empty.
  const draft = useReviewDraft(asked);
  // The value at this render. `begin` closes over it, so a click sends the fields as they were
  // last drawn.
  const form = draft.value;
  const { element, isStarting, start } = useFormStart(START, onClose);
  // Hangs on one fixed name and not on this draft. An export that is being read for the review of
  // another item therefore blocks this button as well.
  const isReading = useIsReadingExport();
  const begin = () =>
    start({
      form: draft,
      // Called by the start helper, not here, so no request goes out until the helper runs it.
      // Blank optional fields are left out of the request, and the export is added only if one has
      // been read.
      begin: () => server.coworker.runGscReview.mutate(requestOf(form)),
      startedText: "Review started. It is running in the background and will appear in Recent Work.",
      failureText: "Couldn't start the review",
    });
  // The unsaved mark gets the draft as it is. The export is a field of this draft, so there is no
  // second store to clear when the user discards it, unlike in the page classification form.
  const footer = (
    <DialogFooter onBack={onBack}>
      <UnsavedMark draft={draft} />
      <Button
        type="button"
        variant="primary"
        // Waits for an export that is still being read, because the review needs it too.
        disabled={!form.url.trim() || isReading || isStarting}
        onClick={() => void begin()}
      >
        {isStarting ? "Starting..." : "Run review"}
      </Button>
    </DialogFooter>
  );
  return (
    <Modal open title="Google Search Console" size="xl" onClose={onClose} footer={footer}>
      <ChipPreviewLayout chipId="gsc-review">
        <div ref={element} className="flex flex-col gap-4">
          <Field label="Website URL">
            <Input
              autoFocus
              placeholder="https://shop.example"
              value={form.url}
              onChange={({ target }) => draft.change({ url: target.value })}
            />
          </Field>
          <Field
            label="Search Console exports folder (optional)"
            hint="Folder holding the CSVs you downloaded from Search Console. Leave it empty if you do not have the data yet: the review will scan the site and hand back a step-by-step guide for pulling the right exports."
          >
            <Input
              placeholder="/Users/you/Downloads/gsc-exports"
              value={form.exportsDir}
              onChange={({ target }) => draft.change({ exportsDir: target.value })}
            />
          </Field>
          <Field label="Goal (optional)">
            <Input
              placeholder="Rank every product page in the top 10 for its own query"
              value={form.focus}
              onChange={({ target }) => draft.change({ focus: target.value })}
            />
          </Field>
          <p className="max-w-[80ch] text-muted">
            Reviews search performance, finds the pages within striking distance, checks indexing, and writes
            a prioritized plan with page-specific fixes. Uses a Search Console connection if one is set up,
            otherwise your exports. Runs in the background and appears in Recent Work.
          </p>
          <PerformanceExportReader draft={draft} />
        </div>
      </ChipPreviewLayout>
    </Modal>
  );
}
