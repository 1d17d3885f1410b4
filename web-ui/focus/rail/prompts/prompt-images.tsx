/*
 * Shows the pictures of a saved prompt and lets the user add or remove them while editing. Picked,
 * dropped and pasted files all go through one upload function, which reports each stored path to
 * the owner as soon as it has it. The list and the uploading flag belong to the owner, so this
 * code keeps no copy of either.
 */
import { useEffect, useEffectEvent, useId } from "react";
import { classNames } from "../../../kit/class-names.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Icon } from "../../../kit/icon.js";
import { showToast } from "../../../kit/toast-store.js";
import { useFileDrop, useStrayDropGuard } from "../../../shell/cards/use-file-drop.js";
import { pastedFile } from "../../../shell/terminal/pasted-files.js";
import { firstAllowedFile, uploadFileToFocus } from "../../../shell/uploads.js";

export function PromptImage({ sessionId, name }: { sessionId: string; name: string }) {
  return (
    <img
      src={`/api/focus-asset?${new URLSearchParams({ sessionId, name })}`}
      alt=""
      title={name}
      className="size-16 rounded-control border border-hairline object-cover"
    />
  );
}

interface PromptImagesProps {
  sessionId: string;
  images: readonly string[];
  /**
   * Takes a function of the list, not a new list. An upload can end long after the render that
   * started it, and a list from that render would drop changes made since.
   */
  onChange: (change: (images: readonly string[]) => readonly string[]) => void;
  isUploading: boolean;
  onUploading: (isUploading: boolean) => void;
}

/** The pictures of a prompt that is being edited. The user can select, drop or paste them. */
export function PromptImages({ sessionId, images, onChange, isUploading, onUploading }: PromptImagesProps) {
  const pickerId = useId();
  const upload = async (files: readonly File[]) => {
    if (files.length === 0) return;
    onUploading(true);
    try {
      // Uploads one file after the other, so the pictures keep the order in which they were given.
      // If the second of three fails, the first stays added, the third isn't tried and the user
      // sees the error.
      for (const file of files) {
        const { relativePath } = await uploadFileToFocus(sessionId, file);
        onChange((all) => [...all, relativePath]);
      }
    } catch (error) {
      showToast(errorSentence(error, "Upload failed"), "error");
    } finally {
      // Runs after a failure too, otherwise the owner would go on treating the upload as
      // unfinished.
      onUploading(false);
    }
  };
  const drop = useFileDrop((files) => {
    // Takes one file per drop, the first that is allowed. The picker and a paste can add several
    // at once.
    const file = firstAllowedFile(files);
    if (file) void upload([file]);
  });
  useStrayDropGuard();
  // An effect event sees the props of the latest render, although the listener below is added just
  // once.
  const paste = useEffectEvent((event: ClipboardEvent) => {
    if (!event.clipboardData || !pastedFile(event.clipboardData)) return;
    const pictures = Array.from(event.clipboardData.files).filter(({ type }) => type.startsWith("image/"));
    // A paste without pictures is left alone, so text still lands in the focused field. The
    // default is prevented only once there is something to upload.
    if (pictures.length === 0) return;
    event.preventDefault();
    void upload(pictures);
  });
  useEffect(() => {
    const onPaste = (event: ClipboardEvent) => paste(event);
    // Listens on the whole document, so that a picture can be pasted while the cursor is in one of
    // the editor's text fields.
    document.addEventListener("paste", onPaste);
    return () => document.removeEventListener("paste", onPaste);
  }, []);
  return (
    <div
      {...drop.handlers}
      className={classNames(
        "flex flex-wrap items-center gap-2 rounded-control border border-dashed p-2.5",
        drop.isOver ? "border-accent bg-accent-soft" : "border-hairline-strong",
      )}
    >
      {images.map((image) => (
        <span key={image} className="relative">
          <PromptImage sessionId={sessionId} name={image} />
          <button
            type="button"
            title="Remove"
            aria-label={`Remove ${image}`}
            onClick={() => onChange((all) => all.filter((other) => other !== image))}
            className="absolute -top-1.5 -right-1.5 flex size-5 items-center justify-center rounded-pill border border-hairline-strong bg-elev text-label"
          >
            <Icon name="close" />
          </button>
        </span>
      ))}
      <label
        htmlFor={pickerId}
        className="cursor-pointer text-accent underline-offset-2 focus-within:outline-2 hover:underline"
      >
        {isUploading ? "Uploading…" : "Add image · drop · paste"}
        <input
          id={pickerId}
          type="file"
          accept="image/*"
          multiple
          disabled={isUploading}
          className="sr-only"
          onChange={(event) => {
            void upload(Array.from(event.target.files ?? []));
            // Clearing the input lets the same file be picked twice in a row, which would
            // otherwise fire no change event. It has to come after the files were copied into an
            // array, because it empties the input's own list.
            event.target.value = "";
          }}
        />
      </label>
    </div>
  );
}
