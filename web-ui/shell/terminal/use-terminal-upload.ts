import { type DragEvent, useEffect, useRef, useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { firstAllowedFile, uploadFile } from "../uploads.js";
import { typedPath } from "./pasted-files.js";
import { uploadTargetOf } from "./terminal-id.js";

const DONE_MS = 2_000;

export type UploadStatus =
  { state: "idle" } | { state: "uploading" | "ok"; name: string } | { state: "error"; message: string };

const IDLE: UploadStatus = { state: "idle" };

/**
 * Returns what a terminal needs to accept dropped and pasted files. Each file is stored, and its path is typed into the
 * terminal.
 */
export function useTerminalUpload(terminalId: string, type: (text: string) => void) {
  const [status, setStatus] = useState<UploadStatus>(IDLE);
  const [isOver, setOver] = useState(false);
  /** Counts the elements that the dragged file is over, because a drag also enters and leaves every child element. */
  const depth = useRef(0);
  const target = uploadTargetOf(terminalId);

  useEffect(() => {
    if (status.state !== "ok") return;
    const timer = setTimeout(() => setStatus(IDLE), DONE_MS);
    return () => clearTimeout(timer);
  }, [status]);

  async function upload(file: File): Promise<void> {
    if (!target) return;
    const { name } = file;
    setStatus({ state: "uploading", name });
    try {
      const { absolutePath } = await uploadFile(target, file);
      type(typedPath(terminalId, absolutePath));
      setStatus({ state: "ok", name });
    } catch (error) {
      setStatus({ state: "error", message: errorSentence(error, "Upload failed") });
    }
  }

  const move = (by: number) => {
    depth.current = Math.max(0, depth.current + by);
    setOver(depth.current > 0);
  };
  /** Calls the handler only for files. The browser handles everything else that is dragged over the terminal. */
  const withFiles = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
    if (target && event.dataTransfer.types.includes("Files")) handle(event);
  };

  return {
    status,
    isOver,
    upload,
    dismiss: () => setStatus(IDLE),
    dropHandlers: {
      onDragEnter: withFiles((event) => {
        event.preventDefault();
        move(1);
      }),
      onDragOver: withFiles((event) => {
        event.preventDefault();
        event.dataTransfer.dropEffect = "copy";
      }),
      onDragLeave: withFiles(() => move(-1)),
      onDrop: withFiles((event) => {
        event.preventDefault();
        move(-depth.current);
        const file = firstAllowedFile(event.dataTransfer);
        if (file) void upload(file);
        else setStatus({ state: "error", message: "Drop a file to attach" });
      }),
    },
  };
}
