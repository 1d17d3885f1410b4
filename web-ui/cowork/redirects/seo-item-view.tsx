/*
 * Shows the result of a finished or running job, with a view chosen by the kind of its request.
 * The result views work alike: they poll the server while the item has a live job, prefer the
 * output stored with the item, and pass both to the shared frame. Trying again differs by kind:
 * dead URLs go back into the redirects form, classified pages open their own form here, and a
 * destination check offers no such step.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { SHOWN_REVIEW_ROWS } from "../../../common/cowork/redirects.js";
import {
  type BrokenDestination,
  readDestinationCheck,
  readMapBuild,
} from "../../../common/cowork/search-runs.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { downloadTextFile } from "../../kit/download.js";
import { ExternalLink } from "../../kit/external-link.js";
import { rpc } from "../../kit/rpc.js";
import { textsOf } from "../content/output-fields.js";
import type { ItemViewProps } from "../item-views.js";
import type { Asked } from "../jobs/asked.js";
import { JobResultFrame } from "../jobs/job-result-frame.js";
import { jobPolling, liveJobId, requestOf } from "../jobs/job-view.js";
import { ClassifyPagesForm } from "../search/classify-pages-form.js";
import { PageClassificationResult } from "../search/page-classification-result.js";
import { restoreDeadUrls } from "./redirect-map.js";

type Props = Pick<ItemViewProps, "item" | "onClose">;
type SeoItemViewProps = Pick<ItemViewProps, "item" | "onClose" | "onOpenWorkflow">;

/**
 * Shows a run that found new destinations for dead addresses, classified pages, or checked the destinations of
 * redirects.
 */
export function SeoItemView({ item, onClose, onOpenWorkflow }: SeoItemViewProps) {
  const { kind } = requestOf(item);
  // The request that the user wants to try again. While it is set, the form replaces the result of
  // a classification; going back sets it to null and shows the result again.
  const [asked, ask] = useState<Asked | null>(null);
  if (kind === "map-build") {
    // Puts the addresses into the draft before the workflow opens, so that they are there when it
    // is shown. The archive option is turned on only if the stored request has exactly true; a
    // missing value counts as off.
    const bringBack = ({ request }: Asked) => {
      restoreDeadUrls(textsOf(request.urls), request.useArchive === true);
      onOpenWorkflow("marketing", "redirects");
    };
    return <DeadUrlRedirectsResult item={item} onClose={onClose} onTryAgain={bringBack} />;
  }
  if (kind === "classify-pages") {
    if (asked) return <ClassifyPagesForm asked={asked} onBack={() => ask(null)} onClose={onClose} />;
    return <PageClassificationResult item={item} onClose={onClose} onTryAgain={ask} />;
  }
  // Any kind that isn't handled above ends up here, so a new kind needs its own branch before this
  // line.
  return <DestinationCheckResult item={item} onClose={onClose} />;
}

function DestinationCheckResult({ item, onClose }: Props) {
  const jobId = liveJobId(item);
  // Without a live job, skipToken keeps the query from being sent, and the view relies on the
  // item's stored output.
  const live = rpc.seo.destinationCheck.useQuery(jobId ? { jobId } : skipToken, jobPolling);
  const remaining = live.data?.remaining;
  // The stored output wins over the live answer. While the item has none, the same reader is given
  // what polling has returned so far.
  const { summary, broken, truncated } = readDestinationCheck(item.output ?? live.data);
  // The item and the polled job can learn at different times that the run is over, so either is
  // enough. Without this check, an empty list during a run would be reported as if every
  // destination had returned 200.
  const isOver = item.status === "done" || live.data?.status === "done";
  // Whether all pages could be checked. If not, the summary has more lines, which list the unchecked pages.
  const isWhole = !summary.includes("\n");
  // Rounds up to whole minutes: with 150 seconds in the worst case, 150 / 60 = 2.5 becomes 3. Once
  // nothing is pending, the frame gets no note.
  const note =
    remaining && remaining.pending > 0
      ? `${remaining.pending} could not be reached on the first pass and are being retried one at a time — up to ${Math.ceil(remaining.worstCaseSec / 60)} more minutes, usually much less.`
      : undefined;
  return (
    <JobResultFrame title="Destination check" item={item} onClose={onClose} live={live} note={note}>
      {summary && <p className="whitespace-pre-wrap">{summary}</p>}
      {broken.length > 0 && (
        <>
          <div>
            <h3 className="font-semibold">{counted(broken.length, "destination")} not returning 200</h3>
            <p className="max-w-[80ch] text-muted">
              Ordered by how many rules point at each, so the first row is the one costing the most. A
              redirect to a dead page is worse than no redirect: it reports success while sending people
              nowhere.
            </p>
          </div>
          <ul className="flex flex-col gap-3">
            {broken.map((destination) => (
              <BrokenItem key={destination.address} destination={destination} />
            ))}
          </ul>
          {truncated > 0 && <p className="text-faint">…and {truncated} more, not shown here.</p>}
        </>
      )}
      {isOver && isWhole && !item.error && !live.data?.error && broken.length === 0 && (
        <p>Every destination returned 200.</p>
      )}
    </JobResultFrame>
  );
}

function BrokenItem({ destination }: { destination: BrokenDestination }) {
  // `sources` is text, not a number, so it is compared with "1" to choose between "rule points"
  // and "rules point". The examples and their dash are left out if there are none.
  const { address, status, sources, exampleSources } = destination;
  return (
    <li className="min-w-0">
      <p className="flex gap-3">
        <span className="shrink-0 text-blocked">{status}</span>
        <ExternalLink href={address} className="sentence-link min-w-0 font-mono wrap-anywhere">
          {address}
        </ExternalLink>
      </p>
      <p className="text-label wrap-anywhere text-muted">
        {sources} {sources === "1" ? "rule points" : "rules point"} here
        {exampleSources && ` — ${exampleSources}`}
      </p>
    </li>
  );
}

function DeadUrlRedirectsResult(props: Props & { onTryAgain: (asked: Asked) => void }) {
  const { item, onClose, onTryAgain } = props;
  const jobId = liveJobId(item);
  const live = rpc.seo.mapBuild.useQuery(jobId ? { jobId } : skipToken, jobPolling);
  // The live answer holds the build under `result`, unlike the destination check, where the answer
  // itself is read.
  const result = readMapBuild(item.output ?? live.data?.result);
  // `toReview` is the full number, while `reviewRows` has just the rows to list. The number of
  // further rows is toReview minus SHOWN_REVIEW_ROWS, so it is right only if that many rows are
  // listed whenever there are more.
  const { summary, note, imported, toReview, reviewRows } = result;
  // Uses || so that an empty file name is replaced too, not just a missing one. The text is built
  // from the result that is shown at the time of the click.
  const download = () =>
    downloadTextFile(result.importCsv, "text/csv", result.filename || "redirects-new-rules.csv");
  return (
    <JobResultFrame
      title="Redirects for dead URLs"
      item={item}
      onClose={onClose}
      live={live}
      onTryAgain={onTryAgain}
    >
      {summary && <p>{summary}</p>}
      {note && <p className="text-warn">{note}</p>}
      {imported > 0 && (
        <div className="flex flex-col items-start gap-2">
          <Button type="button" onClick={download}>
            Download {imported} new {imported === 1 ? "rule" : "rules"}
          </Button>
          <p className="max-w-[80ch] text-label text-muted">
            Every id is blank, which is what makes Rank Math create these rather than overwrite an existing
            rule. Check the destinations first — the file records how each was matched.
          </p>
        </div>
      )}
      {toReview > 0 && (
        <section className="flex flex-col gap-2">
          <h3 className="font-semibold">
            {toReview} {toReview === 1 ? "needs" : "need"} a person to decide
          </h3>
          <ul className="flex flex-col gap-1">
            {reviewRows.map(({ source, candidate, reason }) => (
              <li key={source} className="wrap-anywhere">
                <span className="font-mono">{source}</span>
                {candidate ? ` → ${candidate}` : " — no candidate"}
                <span className="text-muted"> ({reason})</span>
              </li>
            ))}
          </ul>
          {toReview > SHOWN_REVIEW_ROWS && (
            <p className="text-faint">…and {toReview - SHOWN_REVIEW_ROWS} more, not shown here.</p>
          )}
        </section>
      )}
    </JobResultFrame>
  );
}
