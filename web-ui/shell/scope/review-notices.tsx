/*
 * Shows one notice for a failed save, with the buttons that fit its kind. The component decides
 * nothing itself: each button calls back to the parent, which saves, reloads or drops the failure
 * and then passes the new `failure`. Null shows nothing.
 */
import { Button } from "../../kit/button.js";
import { FileChoice } from "../../kit/file-choice.js";
import { REPLACE_QUESTION, type ScopeSaveFailure } from "./save-errors.js";
import { ScopeNotice } from "./scope-notice.js";

interface ReviewNoticesProps {
  failure: ScopeSaveFailure | null;
  onKeep: () => void;
  onReplace: () => void;
  onReload: () => void;
  /** Saves the scope with the document's file. Null saves it without the file. */
  onFile: (file: File | null) => void;
}

/** Shows why the scope wasn't saved, and what the user can do about it. */
export function ReviewNotices({ failure, onKeep, onReplace, onReload, onFile }: ReviewNoticesProps) {
  if (!failure) return null;
  // Nothing has been replaced at this point. The save was turned down until the user confirms, so
  // both answers are still open.
  if (failure.kind === "replace") {
    return (
      <ScopeNotice tone="warn" role="alert" title="Replace the current scope?">
        <p>{REPLACE_QUESTION}</p>
        <div className="flex gap-2 pt-1.5">
          <Button type="button" size="sm" onClick={onKeep}>
            Keep the current scope
          </Button>
          <Button type="button" size="sm" variant="danger" onClick={onReplace}>
            Replace
          </Button>
        </div>
      </ScopeNotice>
    );
  }
  if (failure.kind === "file-gone") {
    // The ending limits the file picker to the same kind of document: "plan.v2.pdf" gives ".pdf".
    const { fileName } = failure;
    // An empty choice must not reach `onFile`, because null there means saving without the file.
    // That is why the handler checks for a file first and only the second button passes null.
    return (
      <ScopeNotice tone="warn" role="alert" title="Store the document, too?">
        <p>
          {`The page has been reloaded since Claude read ${fileName}. To store the file with the scope, choose it again.`}
        </p>
        <div className="flex flex-wrap gap-2 pt-1.5">
          <FileChoice
            label={`Choose ${fileName}`}
            accept={fileName.slice(fileName.lastIndexOf("."))}
            onFiles={([file]) => file && onFile(file)}
          />
          <Button type="button" size="sm" onClick={() => onFile(null)}>
            Save without the file
          </Button>
        </div>
      </ScopeNotice>
    );
  }
  // The remaining kinds all carry a message. Only "reload" gets a button, since loading the scope
  // again is what helps when another version was saved.
  return (
    <ScopeNotice tone="blocked" role="alert">
      <div className="flex flex-wrap items-center gap-3">
        <p>{failure.message}</p>
        {failure.kind === "reload" && (
          <Button type="button" size="sm" onClick={onReload}>
            Reload
          </Button>
        )}
      </div>
    </ScopeNotice>
  );
}
