/*
 * Collects what a reviewer needs to judge one submission: its files, how they differ from the
 * published version, its tools and dependencies, its sample and its test runs. The row comes from
 * the list, and the pane loads the rest with separate queries. The hash ties them together: the
 * decision buttons only get it once the loaded text matches the row and the comparison is
 * complete. If the loaded text is newer than the row, the pane has the list reloaded.
 */
import { skipToken } from "@tanstack/react-query";
import { type ReactNode, useEffect } from "react";
import { isTaughtByDescription } from "../../../common/cowork/chip-instructions.js";
import { type ChipFile, SKILL_FILE } from "../../../common/cowork/chip-package.js";
import { toolDisplayLabel } from "../../../common/tool-display-label.js";
import { Badge } from "../../kit/badge.js";
import { FilePreview } from "../../kit/file-preview.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { pageCache } from "../../shell/page-cache.js";
import { ReadState } from "../../shell/read-state.js";
import { compareTools } from "./change-set.js";
import { inputText } from "./chip-text.js";
import { FileTexts, VersionChanges } from "./file-texts.js";
import { alwaysFresh, usePublishedChip } from "./published-chip.js";
import type { LibraryChip, Submission } from "./read-chip.js";
import { ReviewDecision } from "./review-decision.js";
import { TestRuns } from "./test-runs.js";

interface SubmissionPaneProps {
  row: Submission;
  /**
   * Shows or hides the decision buttons. Whether they are enabled depends on what has been loaded.
   */
  canDecide: boolean;
  isListLoading: boolean;
  /** Whether the author has saved again since the viewer started reading. */
  isNewer: boolean;
  onDecided: () => void;
}

/** Everything that a reviewer has to read about a chip, with the decision below. */
export function SubmissionPane(props: SubmissionPaneProps) {
  const { row, canDecide, isListLoading, isNewer, onDecided } = props;
  const { capabilityId: id, label, version, reviewHash, publishedVersion } = row;
  // The answer has a hash of its own, which can differ from the one asked for. The comparison
  // below relies on that.
  const submitted = rpc.capabilities.versionFiles.useQuery({ id, version, reviewHash }, alwaysFresh);
  // A chip that was never published has nothing to compare with. `skipToken` keeps this query from
  // running, so it never succeeds, and `isRead` must not wait for it in that case.
  const published = rpc.capabilities.versionFiles.useQuery(
    publishedVersion ? { id, version: publishedVersion } : skipToken,
    cloudRead,
  );
  const runs = rpc.capabilities.testRuns.useQuery({ id, version }, alwaysFresh);
  // `listed` has three cases: a chip, null if no library list has it, and undefined while that
  // isn't known. The warnings below test for null and undefined separately, so that none appears
  // too early.
  const { chip: listed, isNewest, failed } = usePublishedChip(row);
  const hasSample = Boolean(row.sampleSummary || row.reviewSampleType);
  // False while the runs are still loading, so the advice about test runs can appear later than
  // the rest.
  const hasRuns = Boolean(runs.data?.runs.length);

  // Reload the list if the author has saved again since it was read.
  const readHash = submitted.isFetching ? undefined : submitted.data?.reviewHash;
  // While the files are being fetched, `readHash` is undefined and nothing counts as outdated.
  // With "h1" in the row and "h2" in the answer, this is true, and the effect reloads the list.
  // The row then gets the new hash.
  const isOutdated = readHash !== undefined && readHash !== reviewHash;
  useEffect(() => {
    if (isOutdated) void pageCache.capabilities.submissions.invalidate();
  }, [isOutdated]);

  // For a first submission, matching hashes are enough. For an update, the published files must
  // also have loaded and `isNewest` must be true, because the reviewer judges the changes and not
  // only the new text. During a refetch `readHash` is undefined, so the buttons are disabled
  // again.
  const isRead = readHash === reviewHash && (!publishedVersion || (published.isSuccess && isNewest));
  return (
    <div className="flex min-w-0 flex-col gap-5 border-t border-hairline pt-4">
      {isNewer && (
        <p role="alert" className="text-warn">
          The author saved a new version while you were reading. This is the newest one.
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
      {failed && <ReadState query={failed}>{() => null}</ReadState>}
      {listed === null && publishedVersion && (
        <p className="text-warn">
          The published chip is in no library list, so its name and tools can't be compared.
        </p>
      )}
      {listed && label && listed.label !== label && (
        <p className="text-warn wrap-anywhere">{`Renamed from "${listed.label}".`}</p>
      )}
      {submitted.data && listed !== undefined && hasHiddenInstruction(row, submitted.data.files, listed) && (
        <p className="text-warn">
          Its description goes into each agent's instructions, and can't be shown here.
        </p>
      )}
      <Tools row={row} published={listed ?? null} />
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

/**
 * The title is both the visible heading and the accessible name of the section.
 */
function PaneSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="flex min-w-0 flex-col gap-2">
      <h4 className="font-semibold">{title}</h4>
      {children}
    </section>
  );
}

/**
 * Whether agents get the chip's description as an instruction. The reviewer can't see it, because the registry doesn't
 * return the description of a draft.
 */
function hasHiddenInstruction(
  { capabilityId: id, dependsOn }: Submission,
  files: readonly ChipFile[],
  published: LibraryChip | null,
): boolean {
  // Having a skill file is one of the facts that decide whether the description is used as an
  // instruction, so this can only be answered after the submitted files have loaded.
  const hasSkill = files.some(({ path }) => path === SKILL_FILE);
  // `briefGuidance` is taken from the published chip, and is undefined if there is none. The other
  // values come from the submission.
  return isTaughtByDescription({ id, briefGuidance: published?.briefGuidance, hasSkill, dependsOn });
}

function Tools({ row, published }: { row: Submission; published: LibraryChip | null }) {
  // Null and an empty list mean different things: null runs the chip with the default tools, and
  // an empty list runs it with none. The sentence below tells them apart.
  const { tools, dependsOn } = row;
  // If the chip uses the default tools, only list the changes, because the sentence below already mentions the default
  // set.
  const shown = compareTools(published, row).filter(({ change }) => tools || change);
  // A tool with a change gets a warning badge with the change in brackets, and an unchanged one
  // gets a neutral badge.
  return (
    <PaneSection title="Tools">
      {!tools?.length && (
        <p className="text-muted">
          {tools
            ? "No tools declared. The chip runs with no tools."
            : "No tools declared. The chip runs with the default set."}
        </p>
      )}
      {shown.length > 0 && (
        <p className="flex flex-wrap gap-1.5">
          {shown.map(({ name, change }) => (
            <Badge key={name} tone={change ? "warn" : "neutral"}>
              {toolDisplayLabel(name)}
              {change && ` (${change})`}
            </Badge>
          ))}
        </p>
      )}
      <Dependencies before={published && (published.dependsOn ?? [])} now={dependsOn ?? []} />
    </PaneSection>
  );
}

type Dependency = NonNullable<Submission["dependsOn"]>[number];

/** `before` has the dependencies of the published chip. Null if there is none. */
function Dependencies({ before, now }: { before: readonly Dependency[] | null; now: readonly Dependency[] }) {
  // Undefined if the dependency wasn't there before, and also if there is no published chip. The
  // badge therefore tests `before` as well.
  const versionBefore = (id: string) => before?.find((one) => one.id === id)?.version;
  // Dependencies that the published chip had and the submission lacks. A changed version doesn't
  // count as gone, because only the ids are compared.
  const gone = (before ?? []).filter(({ id }) => now.every((one) => one.id !== id));
  return (
    <>
      {now.map(({ id, version }) => {
        // With version 1 published and version 2 submitted, the badge says "was v1". A dependency
        // that is missing from `before` gets "new", and an equal version gets no badge. Without a
        // published chip there are no badges, because everything would be new.
        const earlier = versionBefore(id);
        return (
          <p key={id} className="text-muted">
            Depends on {id} v{version}.
            {before && earlier !== version && (
              <ChangeBadge>{earlier === undefined ? "new" : `was v${earlier}`}</ChangeBadge>
            )}
          </p>
        );
      })}
      {gone.map(({ id }) => (
        <p key={id} className="text-muted">
          Depended on {id}. <ChangeBadge>removed</ChangeBadge>
        </p>
      ))}
    </>
  );
}

const ChangeBadge = ({ children }: { children: ReactNode }) => (
  <Badge tone="warn" className="ml-1.5">
    {children}
  </Badge>
);

function SampleRequest({ row }: { row: Submission }) {
  const { capabilityId: id, version, sampleSummary, sampleInput, reviewSampleType } = row;
  // Without a sample type there is no file to ask for, so the query is skipped.
  const file = rpc.capabilities.reviewSampleFile.useQuery(
    reviewSampleType ? { id, version } : skipToken,
    alwaysFresh,
  );
  // Summary, input and file are each optional and shown independently, so a submission can have a
  // summary without a file.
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
