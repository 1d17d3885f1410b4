/*
 * Scans for old conflict copies, shows how many there are and how much space they take, and
 * deletes them after a confirmation. The scan result feeds the counts, the sample list and the
 * question in the dialog. A removal writes its result into the outcome state and then scans again,
 * so the numbers on screen match what is left. The outcome display at the end is exported, because
 * the pane for stale branches uses it too.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { longCall, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { ReadState } from "../../shell/read-state.js";
import { SettingsSection } from "../dialog/settings-section.js";

/**
 * The scan and the removal both receive this object, so they work with the same age limit. The
 * texts in the component spell out "7 days" themselves and must change together with this number.
 */
const AGE = { minAgeDays: 7 };
const MB = 1_048_576;

const copies = (count: number) => counted(count, "copy", "copies");
/**
 * Counts in units of 1,048,576 bytes with one decimal, so 1,572,864 bytes give "1.5 MB" and a few
 * kilobytes give "0.0 MB".
 */
const size = (bytes: number) => `${(bytes / MB).toFixed(1)} MB`;

/**
 * Lets the user delete old conflict copies of memory files. The memory sync creates one if both sides have changed a
 * file.
 */
export function BrainConflictCleanup() {
  // With an infinite stale time and no refetch on focus, a result stays until something asks for a
  // new scan. "always" makes an exception for mounting, so opening the pane again doesn't show an
  // old count.
  const scan = rpc.project.scanBrainConflicts.useQuery(AGE, {
    trpc: longCall,
    refetchOnMount: "always",
    refetchOnWindowFocus: false,
    staleTime: Number.POSITIVE_INFINITY,
  });
  const [outcome, setOutcome] = useState<{ text: string; isFailure: boolean } | null>(null);
  const removal = useAction(rpc.project.reclaimBrainConflicts, {
    trpc: longCall,
    // A removal can succeed in part. One entry in `failed` is enough to show the outcome as a
    // failure, but the text still says how many files were deleted and how much space that freed.
    onDone({ deleted, bytes, failed }) {
      const rest = failed.length > 0 ? ` ${failed.length} could not be removed.` : "";
      const text = `Removed ${counted(deleted, "file")}, ${size(bytes)} freed.${rest}`;
      setOutcome({ text, isFailure: failed.length > 0 });
      return scan.refetch();
    },
    onFailed: (error) => setOutcome({ text: errorSentence(error), isFailure: true }),
  });
  // Blocks both buttons during a scan as well as during a removal, so neither can be started on
  // top of the other from here.
  const isBusy = scan.isFetching || removal.isBusy;
  const remove = async (found: RpcOutputs["project"]["scanBrainConflicts"]) => {
    // The question quotes the last scan, but the removal gets only the age limit and no list of
    // files. The outcome therefore reports the counts from the removal's own answer, which can
    // differ from those in the question.
    const question = `Delete ${counted(found.reclaimable, "conflict copy", "conflict copies")} (${size(found.bytes)})? This cannot be undone. Your voxbury, memory and buglog files are not touched.`;
    if (
      !(await confirmDialog(question, {
        title: "Delete conflict copies",
        confirmLabel: "Delete",
        danger: true,
      }))
    )
      return;
    // Clears the previous outcome only after the user has confirmed, so cancelling leaves the last
    // message in place.
    setOutcome(null);
    removal.run(AGE);
  };
  return (
    <SettingsSection
      title="Brain conflict cleanup"
      hint="When two sessions edited the same .skerrow file, the sync kept the losing copy alongside it. Those copies are safe to remove once you have stopped caring about them. Only files matching .skerrow/*.conflict.* and older than 7 days are touched; the brain files themselves are never removed."
    >
      <ReadState query={scan} waiting="Scanning…">
        {(found) => (
          <div className="flex flex-col items-start gap-3">
            <div>
              <p>{`${copies(found.reclaimable)} to remove, ${size(found.bytes)}`}</p>
              {found.totalFound > found.reclaimable && (
                <p className="text-muted">{`${found.totalFound - found.reclaimable} newer than 7 days kept for now.`}</p>
              )}
            </div>
            {found.sample.length > 0 && (
              <ul className="max-h-48 w-full overflow-y-auto font-mono text-label text-muted wrap-anywhere">
                {found.sample.map((line) => (
                  <li key={line}>{line}</li>
                ))}
              </ul>
            )}
            <div className="flex flex-wrap gap-2">
              <Button type="button" size="sm" disabled={isBusy} onClick={() => void scan.refetch()}>
                {scan.isFetching ? "Scanning…" : "Rescan"}
              </Button>
              <Button
                type="button"
                size="sm"
                disabled={isBusy || found.reclaimable === 0}
                onClick={() => void remove(found)}
              >
                Remove conflict copies
              </Button>
            </div>
          </div>
        )}
      </ReadState>
      <CleanUpOutcome outcome={outcome} />
    </SettingsSection>
  );
}

/** Shows what a clean-up did, or why it failed. */
export function CleanUpOutcome({ outcome }: { outcome: { text: string; isFailure: boolean } | null }) {
  if (!outcome) return null;
  return outcome.isFailure ? <Failure>{outcome.text}</Failure> : <p role="status">{outcome.text}</p>;
}
