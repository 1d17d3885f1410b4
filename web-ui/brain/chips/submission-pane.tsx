import { skipToken } from "@tanstack/react-query";
import { type ReactNode, useEffect } from "react";
import { toolDisplayLabel } from "../../../common/tool-display-label.js";
import { Badge } from "../../kit/badge.js";
import { FilePreview } from "../../kit/file-preview.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { pageCache } from "../../shell/page-cache.js";
import { ReadState } from "../../shell/read-state.js";
import { inputText } from "./chip-text.js";
import { FileTexts, VersionChanges } from "./file-texts.js";
import type { Submission } from "./read-chip.js";
import { ReviewDecision } from "./review-decision.js";
import { TestRuns } from "./test-runs.js";

/** A reviewer's reading has to show what the registry has at this moment. */
const asItIsNow = { ...cloudRead, refetchOnMount: "always" } as const;

interface SubmissionPaneProps {
  row: Submission;
  canDecide: boolean;
  isListLoading: boolean;
  /** The author saved again since the viewer began to read. */
  isNewer: boolean;
  onDecided: () => void;
}

/** All that a chip's reviewer has to read, and the decision below it. */
export function SubmissionPane(props: SubmissionPaneProps) {
  const { row, canDecide, isListLoading, isNewer, onDecided } = props;
  const { capabilityId: id, version, reviewHash, publishedVersion } = row;
  const submitted = rpc.capabilities.versionFiles.useQuery({ id, version, reviewHash }, asItIsNow);
  const published = rpc.capabilities.versionFiles.useQuery(
    publishedVersion ? { id, version: publishedVersion } : skipToken,
    cloudRead,
  );
  const runs = rpc.capabilities.testRuns.useQuery({ id, version }, asItIsNow);
  const hasSample = Boolean(row.sampleSummary || row.reviewSampleType);
  const hasRuns = Boolean(runs.data?.runs.length);

  // The author saved again after the list was read.
  const readHash = submitted.isFetching ? undefined : submitted.data?.reviewHash;
  const isOutdated = readHash !== undefined && readHash !== reviewHash;
  useEffect(() => {
    if (isOutdated) void pageCache.capabilities.submissions.invalidate();
  }, [isOutdated]);

  const isRead = readHash === reviewHash && (!publishedVersion || published.isSuccess);
  return (
    <div className="flex min-w-0 flex-col gap-5 border-t border-hairline pt-4">
      {isNewer && (
        <p role="alert" className="text-warn">
          The author saved again while you were reading. This is the newest text.
        </p>
      )}
      <ReadState query={submitted}>
        {({ files }) =>
          publishedVersion ? (
            <ReadState query={published}>
              {(before) => (
                <VersionChanges version={publishedVersion} published={before.files} submitted={files} />
              )}
            </ReadState>
          ) : (
            <FileTexts files={files} />
          )
        }
      </ReadState>
      <Tools row={row} />
      {hasSample && <SampleRequest row={row} />}
      <PaneSection title="Test runs">
        <ReadState query={runs}>{(answer) => <TestRuns id={id} runs={answer.runs} />}</ReadState>
      </PaneSection>
      {(hasSample || hasRuns) && (
        <p className="text-warn">
          {hasSample &&
            "Check the sample for real client names and details, and for another organization's brand. Every organization that gets this chip can see its output. "}
          Check what the chip did in its test runs before you publish it.
        </p>
      )}
      {canDecide && (
        <ReviewDecision
          row={row}
          readHash={isRead && !isListLoading ? reviewHash : null}
          onDecided={onDecided}
        />
      )}
    </div>
  );
}

function PaneSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="flex min-w-0 flex-col gap-2">
      <h4 className="font-semibold">{title}</h4>
      {children}
    </section>
  );
}

function Tools({ row: { tools, dependsOn } }: { row: Submission }) {
  return (
    <PaneSection title="Tools">
      {tools?.length ? (
        <p className="flex flex-wrap gap-1.5">
          {tools.map((tool) => (
            <Badge key={tool}>{toolDisplayLabel(tool)}</Badge>
          ))}
        </p>
      ) : (
        <p className="text-muted">
          {tools
            ? "No tools declared. The chip runs with no tools."
            : "No tools declared. The chip runs with the default set."}
        </p>
      )}
      {dependsOn?.map(({ id, version }) => (
        <p key={id} className="text-muted">
          Depends on {id} v{version}.
        </p>
      ))}
    </PaneSection>
  );
}

function SampleRequest({ row }: { row: Submission }) {
  const { capabilityId: id, version, sampleSummary, sampleInput, reviewSampleType } = row;
  const file = rpc.capabilities.reviewSampleFile.useQuery(
    reviewSampleType ? { id, version } : skipToken,
    asItIsNow,
  );
  return (
    <PaneSection title="Sample request">
      {sampleSummary && <p className="wrap-anywhere">{sampleSummary}</p>}
      {sampleInput && (
        <pre className="overflow-x-auto font-mono text-label text-muted">{inputText(sampleInput)}</pre>
      )}
      {reviewSampleType && <ReadState query={file}>{(sample) => <FilePreview file={sample} />}</ReadState>}
    </PaneSection>
  );
}
