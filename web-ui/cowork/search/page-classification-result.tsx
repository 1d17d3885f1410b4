/*
 * Shows the outcome of a page classification: a summary, the number of pages per track, a warning
 * about pages that couldn't be measured, and a CSV download. The data comes from the item's own
 * output or, failing that, from a query on its job. Both go through `readPageClassification`, so
 * the view handles a single shape. Each part is drawn only if it has content.
 */
import { skipToken } from "@tanstack/react-query";
import { readPageClassification } from "../../../common/cowork/search-runs.js";
import { csvText } from "../../../common/csv.js";
import { Button } from "../../kit/button.js";
import { downloadTextFile } from "../../kit/download.js";
import { rpc } from "../../kit/rpc.js";
import type { ItemViewProps } from "../item-views.js";
import type { Asked } from "../jobs/asked.js";
import { JobResultFrame } from "../jobs/job-result-frame.js";
import { jobPolling, liveJobId } from "../jobs/job-view.js";

/**
 * Serves as the header row and as the keys read from each row, in this order. A key that isn't
 * listed here doesn't reach the file.
 */
const COLUMNS = ["url", "track", "reason", "desc_words", "voice", "boiler", "meta_bug", "title"];

/**
 * The words after each count in the list. A track without an entry is shown under its own name, so
 * an unknown track still appears.
 */
const TRACKS: Readonly<Record<string, string>> = {
  A: "need rewriting",
  B: "just need indexing",
  ERR: "could not be fetched",
};

/**
 * Returns the rows as a CSV file for Excel. Without the mark at the start (`\uFEFF`), Excel would show umlauts as two
 * characters each. Without an apostrophe, it would read a text such as "=1" as a formula.
 */
export function classificationCsv(rows: readonly Readonly<Record<string, unknown>>[]): string {
  // Only strings are written: "250" stays "250", while the number 250 or a missing key gives an
  // empty cell. "-5" becomes "'-5", because a minus sign at the start counts as a formula too.
  const cellOf = (value: unknown) => {
    const text = typeof value === "string" ? value : "";
    return /^[=+\-@]/.test(text) ? `'${text}` : text;
  };
  return `\uFEFF${csvText([COLUMNS, ...rows.map((row) => COLUMNS.map((name) => cellOf(row[name])))])}`;
}

interface PageClassificationResultProps extends Pick<ItemViewProps, "item" | "onClose"> {
  onTryAgain: (asked: Asked) => void;
}

export function PageClassificationResult({ item, onClose, onTryAgain }: PageClassificationResultProps) {
  const jobId = liveJobId(item);
  // Without a job id, `skipToken` keeps the query from fetching at all.
  const live = rpc.seo.pageClassification.useQuery(jobId ? { jobId } : skipToken, jobPolling);
  // The item's output wins. The live result counts only while that output is null or undefined,
  // and until either exists, `readPageClassification` is given undefined.
  const { summary, rows, tracks, unmeasured } = readPageClassification(item.output ?? live.data?.result);
  return (
    <JobResultFrame
      title="Rewrite or reindex"
      item={item}
      onClose={onClose}
      live={live}
      onTryAgain={onTryAgain}
    >
      {summary && <p>{summary}</p>}
      {tracks.length > 0 && (
        <ul className="flex flex-wrap gap-x-6 gap-y-1">
          {tracks.map(([track, count]) => (
            <li key={track}>
              <span className="text-title">{count}</span>{" "}
              {Object.hasOwn(TRACKS, track) ? TRACKS[track] : track}
            </li>
          ))}
        </ul>
      )}
      {unmeasured > 0 && (
        <p className="max-w-[80ch] rounded-card border border-warn/40 p-4">
          <strong>{unmeasured} of these have no description block at all.</strong> They are marked "needs
          rewriting" because nothing could be measured, not because the content was read and found thin. That
          usually means a different template. Check one before acting on the group.
        </p>
      )}
      {rows.length > 0 && (
        <Button
          type="button"
          className="self-start"
          onClick={() => downloadTextFile(classificationCsv(rows), "text/csv", "page-classification.csv")}
        >
          Download the classification
        </Button>
      )}
    </JobResultFrame>
  );
}
