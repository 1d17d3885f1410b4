/*
 * Lets the user choose a spreadsheet and shows the text that was read from it. It keeps no state
 * of its own: the brand terms and the result are in the draft it is given, so they belong to the
 * surrounding review form. Choosing a file hands it to `readPerformanceExport`, which fills the
 * draft, and that makes the summary appear.
 */
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { Input } from "../../kit/input.js";
import { LinkButton } from "../../kit/link-button.js";
import { type ReviewDraft, readPerformanceExport, useIsReadingExport } from "./review-draft.js";

/** Reads a Search Console spreadsheet for the review, and shows a summary of it at once. */
export function PerformanceExportReader({ draft }: { draft: ReviewDraft }) {
  // `performance` is null before an export has been read and again after Clear, which hides the
  // summary. The brand terms take effect when a file is read: editing them later leaves the
  // summary as it is until the user chooses the file again.
  const { brandTerms, performance } = draft.value;
  // Locks the file button but not the brand terms. Terms that are changed after the request has
  // been sent don't affect the answer.
  const isReading = useIsReadingExport();
  return (
    <section
      aria-labelledby="performance-export"
      className="flex flex-col items-start gap-3 rounded-card border border-hairline p-4"
    >
      <div>
        <h3 id="performance-export" className="font-semibold">
          Read a Performance export
        </h3>
        <p className="max-w-[80ch] text-muted">
          The .xlsx from Search Console's Performance report. Gives you the real totals, a weekly timeline
          that shows where traffic fell, and a branded/non-branded split.
        </p>
      </div>
      <div className="w-full">
        <Field
          label="Your brand terms (optional, comma separated)"
          hint={
            'Splits branded searches from the rest. Third-party "branded" flags are guesses, so your own terms are used instead.'
          }
        >
          <Input
            placeholder="acme, acme medical"
            value={brandTerms}
            onChange={({ target }) => draft.change({ brandTerms: target.value })}
          />
        </Field>
      </div>
      <FileChoice
        label={isReading ? "Reading…" : "Choose the .xlsx"}
        accept=".xlsx"
        disabled={isReading}
        onFiles={([file]) => void (file && readPerformanceExport(draft, file))}
      />
      {performance && (
        <>
          <p className="wrap-anywhere">
            From {performance.file}. The review gets it where Search Console isn't connected.{" "}
            <LinkButton onClick={() => draft.change({ performance: null })}>Clear</LinkButton>
          </p>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard. */}
          <pre tabIndex={0} className="max-h-80 w-full overflow-auto font-mono text-label">
            {performance.text}
          </pre>
        </>
      )}
    </section>
  );
}
