/*
 * Collects a file and an optional start date, and starts the reading of the document. The inputs
 * are kept in the project's scope work and not in this component, so a user who leaves and returns
 * finds the same file, progress or failure. The button calls extractScope, which moves the step
 * along and leaves either a draft or a failure in that state. This component just shows the state
 * and never gets the result itself.
 */
import { Button } from "../../kit/button.js";
import { DateInput } from "../../kit/date-input.js";
import { Field } from "../../kit/field.js";
import { useKeptState } from "../kept-state.js";
import { ScopeDropZone } from "./scope-drop-zone.js";
import { ScopeNotice } from "./scope-notice.js";
import { extractScope, scopeWorkOf } from "./scope-work.js";

interface ScopeUploadStepProps {
  /**
   * Selects the work to show. The same slug gives the same state each time the screen is opened.
   */
  slug: string;
  /** Returns to the saved scope. Null if there is none. */
  onCancel: (() => void) | null;
}

/**
 * The text of the button while work is under way, with one entry for each step that isn't null.
 */
const labels = { extracting: "Claude is reading the document…", "reading-file": "Reading the file…" };

/** Lets Claude read a contract. The draft then waits for the user, even if they have left the screen. */
export function ScopeUploadStep({ slug, onCancel }: ScopeUploadStepProps) {
  const work = scopeWorkOf(slug);
  // A picked file clears the last failure, while a rejected one sets a failure and keeps the file
  // chosen before.
  const { file, projectStart, step, failure } = useKeptState(work, (state) => state);
  // The step goes from null to "reading-file", then "extracting", and back to null with the
  // outcome. The file and the date are locked in between, because extractScope takes both at its
  // start and would not notice a later change.
  const isBusy = step !== null;
  return (
    <section className="flex max-w-160 flex-col gap-4">
      <div className="flex flex-col gap-1">
        <h3 className="text-title">{onCancel ? "Upload a new version" : "Upload the scope document"}</h3>
        {onCancel && (
          <p>
            Choose the whole agreement as it holds now. For a change order alone, add its items to the saved
            scope.
          </p>
        )}
        <p className="text-muted">
          Claude reads the document and proposes milestones, items and exclusions. You review the draft, and
          nothing is saved until you click Save scope.
        </p>
      </div>
      <ScopeDropZone
        file={file}
        disabled={isBusy}
        onPick={(picked) => work.change({ file: picked, failure: null })}
        onReject={() => work.change({ failure: "Use a PDF, DOCX, Markdown or plain text file." })}
      />
      <fieldset disabled={isBusy} className="max-w-72">
        <Field
          label="Project start"
          hint="Optional. When the document gives phases in weeks, week 1 starts on this date."
        >
          <DateInput value={projectStart} onChange={(date) => work.change({ projectStart: date })} />
        </Field>
      </fieldset>
      {failure && (
        <ScopeNotice tone="blocked" role="alert">
          {failure}
        </ScopeNotice>
      )}
      <div className="flex flex-wrap items-center gap-3">
        <Button
          type="button"
          variant="primary"
          disabled={isBusy || !file}
          onClick={() => void extractScope(slug)}
        >
          {step ? labels[step] : "Extract scope"}
        </Button>
        {onCancel && (
          <Button type="button" variant="ghost" disabled={isBusy} onClick={onCancel}>
            Cancel
          </Button>
        )}
        {step === "extracting" && (
          <span role="status" className="text-muted">
            A long document takes a few minutes.
          </span>
        )}
      </div>
    </section>
  );
}
