/*
 * Tells the user that no scope is saved and passes the click on its single button to `onUpload`;
 * it holds no state and starts no upload itself.
 */
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";

export function ScopeEmptyState({ onUpload }: { onUpload: () => void }) {
  return (
    <div className="mx-auto flex max-w-120 flex-col items-center gap-2 py-16 text-center">
      <Icon name="list-check" className="mb-2 size-7 text-faint" />
      <h3 className="text-title">No scope is saved yet</h3>
      <p className="text-muted">
        Upload the project's scope document. Claude turns it into milestones and items to track work against.
      </p>
      <Button type="button" variant="primary" className="mt-3" onClick={onUpload}>
        Upload a scope document
      </Button>
    </div>
  );
}
