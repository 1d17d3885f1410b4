import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { CompareView } from "../editor/compare-view.js";
import type { Workspace } from "./workspace.js";

export interface DiskComparison {
  path: string;
  disk: string;
  mine: string;
  language: string | null;
}

/**
 * Returns a file's text on the disk and in the editor. Null if they can't be compared. Shows the error if the file
 * can't be read.
 */
export async function readComparison(
  sessionId: string,
  path: string,
  { buffers }: Workspace,
): Promise<DiskComparison | null> {
  try {
    const file = await server.focus.files.readFile.query({ sessionId, path });
    const editor = buffers.editorOf(path);
    const record = buffers.bufferOf(path)?.record;
    if (file.kind !== "text" || !editor || record?.kind !== "text") return null;
    return { path, disk: file.content, mine: editor.getValue(), language: record.language };
  } catch (error) {
    showToast(`Could not read ${path}: ${errorSentence(error)}`, "error");
    return null;
  }
}

export function DiskComparisonDialog({
  path,
  disk,
  mine,
  language,
  onClose,
}: DiskComparison & { onClose: () => void }) {
  return (
    <Modal
      open
      size="xl"
      title={`${path}: on disk (left) and your edits (right)`}
      onClose={onClose}
      footer={
        <Button type="button" onClick={onClose}>
          Close
        </Button>
      }
    >
      <p className="mb-3 text-muted">
        The left side is the file on disk now; the right side is your unsaved text. Choose Keep mine or Reload
        in the editor.
      </p>
      <div className="flex h-[60vh] flex-col rounded-control border border-hairline">
        <CompareView original={disk} modified={mine} language={language} />
      </div>
    </Modal>
  );
}
