/*
 * Shows the prompt's text area with its tools, attachments and messages. The text comes from
 * `useCardText`, while the progress of enhancing and uploading comes from the state kept for
 * `edits`, so it is still there when the field is shown again. Dropped and pasted files take the
 * same path through `attach`, which puts the file's path into the prompt.
 */
import { useId } from "react";
import { ClashNote } from "../../kit/forms/clash-note.js";
import { Textarea } from "../../kit/input.js";
import type { CardEdits } from "../../shell/cards/card-edits.js";
import {
  EnhanceFailure,
  FileDropCover,
  PromptTools,
  UploadFailure,
  UploadProgress,
} from "../../shell/cards/prompt-tools.js";
import { useFileDrop } from "../../shell/cards/use-file-drop.js";
import { useKeptState } from "../../shell/kept-state.js";
import { pastedFile } from "../../shell/terminal/pasted-files.js";
import { firstAllowedFile } from "../../shell/uploads.js";
import { useCardText } from "../use-card-text.js";
import {
  attachToPrompt,
  dismissUpload,
  enhancePrompt,
  promptWorkOf,
  reportUpload,
  revertPrompt,
  type UploadStatus,
} from "./prompt-work.js";

interface PromptFieldProps {
  slug: string;
  edits: CardEdits;
  /**
   * The prompt as the card has it, which can differ from the text being edited.
   */
  stored: string;
  /** Whether there is a folder in which attached files can be stored. */
  hasFolder: boolean;
}

export function PromptField({ slug, edits, stored, hasFolder }: PromptFieldProps) {
  const id = useId();
  const { text, error, clash, element, control } = useCardText<HTMLTextAreaElement>(edits, "prompt", stored);
  // Subscribes to the state that `enhancePrompt` and `attachToPrompt` change, so the field renders
  // again as they progress.
  const work = useKeptState(promptWorkOf(edits), (state) => state);
  // Passes a function and not the element itself. The upload takes time, and the field may be gone
  // by the time the path is inserted.
  const attach = (file: File) => void attachToPrompt(edits, slug, file, () => element.current);
  const drop = useFileDrop((files) => {
    // One drop attaches at most one file, even if several are dropped. If none of them is allowed,
    // the user gets a message instead.
    const file = firstAllowedFile(files);
    if (file) attach(file);
    else reportUpload(edits, "Drop a file to attach");
  });
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex min-h-7 items-center gap-1">
        <label htmlFor={id} className="text-label font-medium text-muted">
          Prompt
        </label>
        <PromptTools
          isEnhancing={work.isEnhancing}
          canEnhance={text.trim() !== ""}
          enhanceNote="Saved automatically; use Revert to undo."
          onEnhance={() => void enhancePrompt(edits, slug)}
          onRevert={work.previous === null ? undefined : () => revertPrompt(edits)}
        />
      </div>
      {work.enhanceError && <EnhanceFailure message={work.enhanceError} />}
      <div {...drop.handlers} className="relative">
        <Textarea
          {...control}
          id={id}
          rows={6}
          aria-invalid={error ? true : undefined}
          aria-describedby={`${id}-note`}
          className="block font-mono"
          onPaste={(event) => {
            const file = pastedFile(event.clipboardData);
            // Without a file in the clipboard, the browser pastes the text as usual.
            if (!file) return;
            // Keeps the browser from also inserting what the clipboard holds besides the file.
            event.preventDefault();
            attach(file);
          }}
        />
        {drop.isOver && <FileDropCover />}
      </div>
      <div className="flex min-h-4 items-start justify-between gap-4 text-label">
        <p id={`${id}-note`} className={error ? "text-blocked" : "text-faint"}>
          {error ?? (hasFolder && "Drop files to attach")}
        </p>
        <UploadNote status={work.upload} onDismiss={() => dismissUpload(edits)} />
      </div>
      {clash && <ClashNote label="Prompt" {...clash} />}
    </div>
  );
}

/**
 * Shows the state of the latest upload. An error stays until it is dismissed or another upload
 * replaces it, while a finished upload disappears by itself.
 */
function UploadNote({ status, onDismiss }: { status: UploadStatus; onDismiss: () => void }) {
  switch (status.kind) {
    case "idle":
      return null;
    case "error":
      return <UploadFailure sentence={`Upload failed: ${status.message}`} onDismiss={onDismiss} />;
    default:
      // Covers "uploading" and "ok", the two kinds that carry a file name.
      return <UploadProgress name={status.name} isDone={status.kind === "ok"} />;
  }
}
