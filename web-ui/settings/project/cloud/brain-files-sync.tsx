/*
 * Shows the state of a project's brain files in the team cloud and runs a sync on demand. The
 * count and the upload time come from the polled status query. The button starts the sync, whose
 * result becomes a toast and then makes the status be read again, so the row shows the new
 * numbers.
 */
import { Badge } from "../../../kit/badge.js";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { longCall, rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { dayTimeText } from "../../../shell/dates.js";
import type { ProjectGroupProps } from "../groups.js";
import { useBrainStatus } from "./brain-status.js";
import { brainSyncNotice, uploadAge } from "./sync-texts.js";

/** Shows how many of the project's memory files the team cloud has, and lets the user sync them now. */
export default function BrainFilesSyncRow({ project }: ProjectGroupProps) {
  const status = useBrainStatus(project);
  const failure = useReadFailure(status);
  const cache = rpc.useUtils();
  const sync = useAction(rpc.project.syncBrainNow, {
    trpc: longCall,
    // A call that succeeds can still carry errors for single files. The tone therefore comes from
    // the notice, and this path may show an error toast too. `onFailed` covers the call itself
    // failing.
    onDone(result) {
      const { text, tone } = brainSyncNotice(result);
      showToast(text, tone);
      return cache.project.brainSyncStatus.invalidate();
    },
    onFailed: (error) => showToast(`Brain sync failed: ${errorSentence(error)}`, "error"),
  });
  // Null means that no status has arrived, which differs from a count of 0: null shows
  // "checking..." unless the read failed, 0 shows "no files", and 3 shows a badge. This is why the
  // conditions below compare with null and 0 separately.
  const { fileCount, lastSyncAt } = status.data ?? { fileCount: null, lastSyncAt: null };
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <span className="font-medium">Brain</span>
      {fileCount === null && !failure && <span className="text-muted">checking...</span>}
      <Failure>{failure}</Failure>
      {fileCount === 0 && <span className="text-muted">no files</span>}
      {!!fileCount && <Badge>{counted(fileCount, "file")}</Badge>}
      {!!fileCount && lastSyncAt && (
        <span className="text-label text-muted" title={dayTimeText(lastSyncAt)}>
          last upload {uploadAge(Date.parse(lastSyncAt), Date.now())}
        </span>
      )}
      <Button
        type="button"
        size="sm"
        className="ml-auto"
        title="Bring both copies of CLAUDE.md and .skerrow up to date"
        disabled={sync.isBusy}
        onClick={() => sync.run({ slug: project.id })}
      >
        {sync.isBusy ? "Syncing..." : "Sync now"}
      </Button>
    </div>
  );
}
