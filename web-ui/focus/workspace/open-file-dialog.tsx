import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { FileIcon } from "../explorer/file-icon.js";
import { rankQuickOpen } from "../model/quick-open.js";
import { fileNameOf, folderOf } from "../model/tab-keys.js";
import { QuickOpenDialog } from "./quick-open-dialog.js";

const FRESH_MS = 5_000;

interface OpenFileDialogProps {
  sessionId: string;
  /** The files that were opened recently, the latest one first. */
  recent: readonly string[];
  onPick: (path: string) => void;
  onClose: () => void;
}

export function OpenFileDialog({ sessionId, recent, onPick, onClose }: OpenFileDialogProps) {
  const files = rpc.focus.files.listAll.useQuery({ sessionId }, { staleTime: FRESH_MS });
  const failure = useReadFailure(files);
  const { data } = files;
  return (
    <QuickOpenDialog
      placeholder="Go to file"
      obstacle={data ? null : (failure ?? "Listing files…")}
      rank={(query) => rankQuickOpen(query.trim(), data?.paths ?? [], recent)}
      render={(path) => (
        <>
          <FileIcon name={fileNameOf(path)} />
          <span className="shrink-0">{fileNameOf(path)}</span>
          <span className="min-w-0 truncate text-label text-faint">{folderOf(path)}</span>
        </>
      )}
      onPick={onPick}
      onClose={onClose}
      footer={data?.truncated ? "Showing the first 50,000 files of this folder." : undefined}
    />
  );
}
