import { base64OfFile } from "../../kit/base64.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { Input } from "../../kit/input.js";
import { LinkButton } from "../../kit/link-button.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

const READING = "performance export";
const NO_REPORT = { file: "", text: "" };
const kept = new KeptState({ report: NO_REPORT });

export const forgetReport = () => kept.change({ report: { ...NO_REPORT } });

async function read(file: File, brandTerms: string): Promise<void> {
  const { report: before } = kept.get();
  try {
    const input = { xlsxBase64: await base64OfFile(file), brandTerms: brandTerms.trim() };
    const { text } = await server.seo.readPerformance.mutate(input, longCall);
    // Else somebody is at another site by now.
    if (kept.get().report === before) kept.change({ report: { file: file.name, text } });
  } catch (error) {
    showToast(errorSentence(error, "Couldn't read that export"), "error");
  }
}

interface PerformanceExportReaderProps {
  brandTerms: string;
  onBrandTerms: (text: string) => void;
}

/** Sums up a spreadsheet of Search Console at once. */
export function PerformanceExportReader({ brandTerms, onBrandTerms }: PerformanceExportReaderProps) {
  const report = useKeptState(kept, (state) => state.report);
  const isReading = useIsUnderWay(READING);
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
            onChange={({ target }) => onBrandTerms(target.value)}
          />
        </Field>
      </div>
      <FileChoice
        label={isReading ? "Reading…" : "Choose the .xlsx"}
        accept=".xlsx"
        disabled={isReading}
        onFiles={([file]) => void (file && onceAtATime(READING, () => read(file, brandTerms)))}
      />
      {report.text && (
        <>
          <p className="wrap-anywhere">
            From {report.file} <LinkButton onClick={forgetReport}>Clear</LinkButton>
          </p>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard. */}
          <pre tabIndex={0} className="max-h-80 w-full overflow-auto font-mono text-label">
            {report.text}
          </pre>
        </>
      )}
    </section>
  );
}
