import { useId } from "react";
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import type { CardEdits } from "../../shell/cards/card-edits.js";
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

const ENHANCE_HELP =
  "Enhance this prompt: adds acceptance criteria, testing instructions, and structure. Saved automatically; use Revert to undo.";

interface PromptFieldProps {
  slug: string;
  edits: CardEdits;
  stored: string;
}

export function PromptField({ slug, edits, stored }: PromptFieldProps) {
  const id = useId();
  const { text, error, element, control } = useCardText<HTMLTextAreaElement>(edits, "prompt", stored);
  const work = useKeptState(promptWorkOf(edits), (state) => state);
  const attach = (file: File) => void attachToPrompt(edits, slug, file, () => element.current);
  const drop = useFileDrop((files) => {
    const file = firstAllowedFile(files);
    if (file) attach(file);
    else reportUpload(edits, "Drop a file to attach");
  });
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex min-h-7 items-center gap-1">
        <label htmlFor={id} className="mr-auto text-label font-medium text-muted">
          Prompt
        </label>
        {work.previous !== null && (
          <Button type="button" variant="ghost" size="sm" onClick={() => revertPrompt(edits)}>
            Revert
          </Button>
        )}
        <Button
          type="button"
          variant="ghost"
          size="sm"
          title={ENHANCE_HELP}
          disabled={work.isEnhancing || !text.trim()}
          onClick={() => void enhancePrompt(edits, slug)}
        >
          {work.isEnhancing ? <Spinner /> : <Icon name="sparkles" />}
          {work.isEnhancing ? "Enhancing…" : "Enhance"}
        </Button>
      </div>
      {work.enhanceError && <Failure>{`Enhance failed: ${work.enhanceError}`}</Failure>}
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
            if (!file) return;
            event.preventDefault();
            attach(file);
          }}
        />
        {drop.isOver && (
          <div className="pointer-events-none absolute inset-0 flex flex-col items-center justify-center gap-1 rounded-control border border-dashed border-accent bg-surface-2">
            <p className="font-medium">Drop file to attach</p>
            <p className="text-label text-muted">Images · PDFs · Docs · ZIPs · up to 50 MB</p>
          </div>
        )}
      </div>
      <div className="flex min-h-4 items-start justify-between gap-4 text-label">
        <p id={`${id}-note`} className={error ? "text-blocked" : "text-faint"}>
          {error ?? "Drop files to attach"}
        </p>
        <UploadNote status={work.upload} onDismiss={() => dismissUpload(edits)} />
      </div>
    </div>
  );
}

function Failure({ children }: { children: string }) {
  return (
    <p role="alert" className="text-label text-blocked wrap-anywhere">
      {children}
    </p>
  );
}

function UploadNote({ status, onDismiss }: { status: UploadStatus; onDismiss: () => void }) {
  return (
    <output className="flex min-w-0 items-center gap-1.5 text-muted">
      {status.kind === "uploading" && `Uploading ${status.name}…`}
      {status.kind === "ok" && (
        <>
          <Icon name="check" className="size-3 text-running" />
          {` Attached ${status.name}`}
        </>
      )}
      {status.kind === "error" && (
        <>
          <span className="text-blocked wrap-anywhere">{`Upload failed: ${status.message}`}</span>
          <button type="button" aria-label="Dismiss" title="Dismiss" onClick={onDismiss}>
            <Icon name="close" className="size-3" />
          </button>
        </>
      )}
    </output>
  );
}
