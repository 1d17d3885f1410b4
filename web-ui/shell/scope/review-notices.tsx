import { Button } from "../../kit/button.js";
import { REPLACE_QUESTION, type ScopeSaveFailure } from "./save-errors.js";
import { ScopeNotice } from "./scope-notice.js";

interface ReviewNoticesProps {
  failure: ScopeSaveFailure | null;
  onKeep: () => void;
  onReplace: () => void;
  onReload: () => void;
}

/** Why the scope was not saved, and what can be done about it. */
export function ReviewNotices({ failure, onKeep, onReplace, onReload }: ReviewNoticesProps) {
  if (!failure) return null;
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
