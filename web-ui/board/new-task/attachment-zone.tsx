import { useEffect, useRef, useState } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { UploadFailure, UploadProgress } from "../../shell/cards/prompt-tools.js";
import { useFileDrop } from "../../shell/cards/use-file-drop.js";
import type { PromptAttachment } from "./form-state.js";
import { removeAttachment } from "./prompt-files.js";
import { type TaskDraft, useDraftState } from "./task-draft.js";

interface AttachmentZoneProps {
  draft: TaskDraft;
  /** Whether there is no folder in which files could be stored. */
  isBrowseOnly: boolean;
  onFiles: (files: readonly File[]) => void;
}

/**
 * The area below the prompt where the user adds files. Also shows the progress of an upload, and previews of the files.
 */
export function AttachmentZone({ draft, isBrowseOnly, onFiles }: AttachmentZoneProps) {
  const { form, progress } = useDraftState(draft);
  const chooser = useRef<HTMLInputElement>(null);
  const drop = useFileDrop(onFiles);
  return (
    <div
      {...drop.handlers}
      className={classNames("flex flex-col gap-2 rounded-control py-1", drop.isOver && "bg-accent-soft")}
    >
      {isBrowseOnly ? (
        <p className="text-label text-faint">
          Files can't be attached here, because the project's files aren't on this computer. Put a link into
          the prompt instead.
        </p>
      ) : (
        <p className="text-label text-faint">
          Drop images here for context, or{" "}
          <button
            type="button"
            onClick={() => chooser.current?.click()}
            className="sentence-link rounded-control"
          >
            browse
          </button>
          . Files upload to <code className="font-mono">.claude-uploads/</code> and their paths get added to
          the prompt.
        </p>
      )}
      <input
        ref={chooser}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={(event) => {
          const files = Array.from(event.target.files ?? []);
          // Clear the field. Otherwise the browser wouldn't report it if the user chose the same file again.
          event.target.value = "";
          if (files.length === 0) return;
          onFiles(files);
          // Focus the prompt, because the paths of the files are inserted there.
          draft.promptField?.focus();
        }}
      />
      {progress.uploadErrors.map((error) => (
        <UploadFailure
          key={error}
          sentence={error}
          onDismiss={() =>
            draft.report({ uploadErrors: progress.uploadErrors.filter((other) => other !== error) })
          }
        />
      ))}
      {progress.upload && <UploadProgress {...progress.upload} />}
      {form.attachments.length > 0 && (
        <ul className="flex flex-wrap gap-2">
          {form.attachments.map((attachment) => (
            <Thumbnail
              key={attachment.id}
              attachment={attachment}
              onRemove={() => removeAttachment(draft, attachment)}
            />
          ))}
        </ul>
      )}
    </div>
  );
}

function Thumbnail({ attachment, onRemove }: { attachment: PromptAttachment; onRemove: () => void }) {
  const { name, file } = attachment;
  const previewUrl = usePreviewUrl(file);
  const label = `Remove ${name}`;
  return (
    <li className="relative size-20 overflow-hidden rounded-control border border-hairline-strong bg-surface-2">
      {file.type.startsWith("image/") ? (
        <img src={previewUrl} alt={name} title={name} className="size-full object-cover" />
      ) : (
        <span title={name} className="line-clamp-4 p-1.5 text-label text-muted wrap-anywhere">
          {name}
        </span>
      )}
      <button
        type="button"
        aria-label={label}
        title={label}
        onClick={onRemove}
        className="focus-inset absolute top-0.5 right-0.5 flex size-6 items-center justify-center rounded-pill bg-elev text-muted transition-colors hover:text-ink"
      >
        <Icon name="close" className="size-3" />
      </button>
    </li>
  );
}

/**
 * Returns a URL for a file's preview. Revokes the URL when the preview is removed, because it keeps the whole file in
 * memory.
 */
function usePreviewUrl(file: File): string | undefined {
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    const made = URL.createObjectURL(file);
    setUrl(made);
    return () => URL.revokeObjectURL(made);
  }, [file]);
  return url;
}
