/*
 * Lets the user pick a document by clicking or by dropping it, and hands it to the parent, which
 * owns the chosen file. Both ways end in the same check, which reports a file either as picked or
 * as rejected. The visible button stands in for a hidden file input, which it opens through a ref.
 */
import { useRef } from "react";
import { formatFileSize } from "../../../common/format-file-size.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { useFileDrop, useStrayDropGuard } from "../cards/use-file-drop.js";
import { isScopeFile, SCOPE_FILE_ENDINGS } from "./read-scope-file.js";

interface ScopeDropZoneProps {
  file: File | null;
  disabled: boolean;
  onPick: (file: File) => void;
  onReject: () => void;
}

export function ScopeDropZone({ file, disabled, onPick, onReject }: ScopeDropZoneProps) {
  const chooser = useRef<HTMLInputElement>(null);
  // No file arrives when the chooser yields none or a drop carries none. The check for disabled is
  // needed here too, because the drop handlers sit on the surrounding div, which the button's
  // disabled attribute doesn't affect.
  const take = (picked: File | undefined) => {
    if (!picked || disabled) return;
    if (isScopeFile(picked)) onPick(picked);
    else onReject();
  };
  // Of several files dropped together, the first one counts and the others are ignored.
  const drop = useFileDrop(([first]) => take(first));
  useStrayDropGuard();
  return (
    <div {...drop.handlers}>
      <button
        type="button"
        disabled={disabled}
        onClick={() => chooser.current?.click()}
        className={classNames(
          "flex w-full flex-col items-center gap-1 rounded-card border-2 border-dashed px-4 py-8 text-center transition-colors disabled:opacity-50",
          drop.isOver && !disabled
            ? "border-accent bg-accent-soft"
            : "border-hairline-strong bg-surface-1 hover:bg-surface-2",
        )}
      >
        <Icon name="file" className="mb-1 size-5 text-muted" />
        <span className="max-w-full font-medium wrap-anywhere">
          {file?.name ?? "Choose a file, or drop it here"}
        </span>
        <span className="text-label text-muted">
          {file
            ? `${formatFileSize(file.size)} · Click or drop to choose a different file`
            : "PDF, DOCX, Markdown or plain text"}
        </span>
      </button>
      <input
        ref={chooser}
        type="file"
        hidden
        accept={SCOPE_FILE_ENDINGS.join(",")}
        onChange={(event) => {
          // The file must be taken out before the value is cleared, because clearing it also
          // empties the input's list of files.
          const [picked] = Array.from(event.target.files ?? []);
          // Otherwise the same file couldn't be chosen again.
          event.target.value = "";
          take(picked);
        }}
      />
    </div>
  );
}
