/*
 * Lists the files attached to a session, uploads new ones, deletes them, and tells the running
 * session where a file is. Sending passes on only a sentence with the file's path, not its
 * content. Uploads and deletions don't edit the list themselves: they invalidate the `listFiles`
 * query, which then reads it again. Uploading doesn't depend on whether the session runs, while
 * sending does.
 */
import { useId } from "react";
import { formatFileSize } from "../../../../common/format-file-size.js";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { classNames } from "../../../kit/class-names.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Spinner } from "../../../kit/loading.js";
import { onePress } from "../../../kit/one-press.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { pageCache } from "../../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../../shell/under-way.js";
import { uploadFocusFile } from "../../../shell/uploads.js";
import { sendText, useIsSending } from "../../model/send-text.js";

const EMPTY =
  "No files attached yet. Uploads are stored with the session — send them into the terminal whenever it's running.";

/** Removes the time stamp that makes the stored name unique. */
export function attachedFileName(storedName: string): string {
  // Only ten or more digits and a hyphen at the start are removed: "1700000000000-plan.pdf"
  // becomes "plan.pdf", but "2024-plan.pdf" stays whole, because its number is too short to be
  // taken for a stamp.
  return storedName.replace(/^\d{10,}-/, "");
}

interface AttachedFilesPanelProps {
  session: FocusSession;
  running: boolean;
}

export function AttachedFilesPanel({ session, running }: AttachedFilesPanelProps) {
  const { id: sessionId, runtime } = session;
  const files = rpc.focus.listFiles.useQuery({ sessionId });
  const failure = useReadFailure(files);
  // Worked out once for the whole list, because it depends on the session and not on the file.
  const obstacle = sendObstacle(runtime, running);
  return (
    <>
      <div className="border-b border-hairline p-3">
        <UploadButton sessionId={sessionId} />
      </div>
      <Failure className="px-3 py-4">{failure}</Failure>
      {files.isPending && !failure && <Spinner className="m-4" />}
      {files.data?.length === 0 && <p className="px-3 py-4 text-muted">{EMPTY}</p>}
      <ul>
        {files.data?.map((file) => (
          <AttachedFile key={file.name} sessionId={sessionId} file={file} obstacle={obstacle} />
        ))}
      </ul>
    </>
  );
}

/**
 * Returns the reason why nothing can be sent, or null if sending is possible. The runtime is
 * tested first, so a local session gets its own reason whether or not it is running.
 */
function sendObstacle(runtime: FocusSession["runtime"], running: boolean): string | null {
  if (runtime === "local") return "Local sessions have no terminal";
  return running ? null : "Session is not running — files can still be uploaded now and sent later";
}

async function uploadAll(sessionId: string, files: readonly File[]): Promise<void> {
  // Uploads one file after another. The `catch` belongs to the single file, so if the second of
  // three fails, the user sees its name in a toast and the third is still uploaded.
  for (const file of files) {
    await uploadFocusFile(sessionId, file).catch((error: unknown) =>
      showToast(errorSentence(error, `Upload failed: ${file.name}`), "error"),
    );
  }
  // Runs once after the last file, also if some failed, so that those which did arrive are listed.
  await pageCache.focus.listFiles.invalidate({ sessionId });
}

function UploadButton({ sessionId }: { sessionId: string }) {
  const pickerId = useId();
  // Names the work by session. `useIsUnderWay` and `runOnceAtATime` must get the same name, or the
  // button wouldn't show its own upload as running. Another session's upload has another name and
  // doesn't block this one.
  const work = `upload ${sessionId}`;
  const isUploading = useIsUnderWay(work);
  return (
    <label
      htmlFor={pickerId}
      className={classNames(
        "inline-flex min-h-7 cursor-pointer items-center gap-1.5 rounded-control border border-accent/40 px-2.5 text-label font-medium text-accent",
        "transition-colors focus-within:outline-2 focus-within:outline-accent hover:bg-accent-soft",
        isUploading && "pointer-events-none opacity-50",
      )}
    >
      {isUploading ? "Uploading…" : "Upload files"}
      <input
        id={pickerId}
        type="file"
        multiple
        disabled={isUploading}
        className="sr-only"
        onChange={(event) => {
          // Copied into an array first, because resetting the input below also empties its file
          // list while the upload still needs the files.
          const files = Array.from(event.target.files ?? []);
          void runOnceAtATime(work, () => uploadAll(sessionId, files));
          // Without this reset, choosing the same file again wouldn't fire a change event, for
          // example when retrying a failed upload.
          event.target.value = "";
        }}
      />
    </label>
  );
}

interface AttachedFileProps {
  sessionId: string;
  file: RpcOutputs["focus"]["listFiles"][number];
  /** Why the file can't be sent. Null if it can. */
  obstacle: string | null;
}

function AttachedFile({ sessionId, file, obstacle }: AttachedFileProps) {
  // For display only. Deleting needs `file.name`, the stored name with its stamp.
  const name = attachedFileName(file.name);
  const text = `Attached file: ${file.absolutePath} — read it when relevant.`;
  // Looked up by session and exact text, so the text given to `sendText` must be this same string
  // for the button to be disabled while it is being sent.
  const isSending = useIsSending(sessionId, text);
  const remove = useAction(rpc.focus.deleteFile, {
    onDone: () => pageCache.focus.listFiles.invalidate({ sessionId }),
  });
  return (
    <li className="flex items-center gap-2 border-b border-hairline py-1 pr-1.5 pl-3 last:border-b-0">
      <Icon name="paperclip" className="shrink-0 text-muted" />
      <span className="min-w-0 flex-1">
        <span title={name} className="block truncate">
          {name}
        </span>
        <span className="digits block text-label text-faint">{formatFileSize(file.size)}</span>
      </span>
      <IconButton
        label="Tell the session about this file"
        size="sm"
        obstacle={obstacle}
        disabled={isSending}
        onClick={() => void sendText(sessionId, text, `Sent ${name}`)}
      >
        <Icon name="send" />
      </IconButton>
      <IconButton
        label="Delete file"
        size="sm"
        onClick={onePress(() => remove.run({ sessionId, name: file.name }))}
      >
        <Icon name="trash" />
      </IconButton>
    </li>
  );
}
