/*
 * Renders one row for each file: a button that opens the download address, the size as text and,
 * if the caller passed a callback, a button that removes the file. The component holds no state of
 * its own. A removed file therefore disappears only when the parent passes a new list, which it
 * can fetch in `onRemoved`.
 */
import { formatFileSize } from "../../../common/format-file-size.js";
import type { ReviewCommentFile } from "../../../common/reviews/comment.js";
import { Button } from "../../kit/button.js";
import { openExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import { RemoveReviewFileButton } from "./remove-buttons.js";

export interface ReviewFileListProps {
  files: readonly ReviewCommentFile[] | null | undefined;
  /** Called after the user has removed a file. Without it, files can't be removed here. */
  onRemoved?: () => unknown;
}

/** Lists the files that are attached to a comment. */
export function ReviewFileList({ files, onRemoved }: ReviewFileListProps) {
  // Covers null, undefined and an empty array alike, so a comment without files doesn't leave an
  // empty list labelled "Files" for screen readers.
  if (!files?.length) return null;
  return (
    <ul aria-label="Files" className="flex flex-col">
      {files.map(({ id, name, bytes }) => (
        <li key={id} className="flex min-w-0 items-center gap-2">
          <Button
            type="button"
            variant="ghost"
            size="sm"
            title={`Download ${name}`}
            onClick={() => void openExternalLink(`/api/review-file?id=${encodeURIComponent(id)}`)}
            className="min-w-0 shrink! -ml-2.5"
          >
            <Icon name="paperclip" className="size-3" />
            <span className="truncate">{name}</span>
          </Button>
          <span className="digits shrink-0 text-label text-faint">{formatFileSize(bytes)}</span>
          {onRemoved && <RemoveReviewFileButton id={id} name={name} onRemoved={onRemoved} />}
        </li>
      ))}
    </ul>
  );
}
