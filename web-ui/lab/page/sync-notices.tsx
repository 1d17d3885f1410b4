/*
 * Renders what the user has to know after a sync: a strip for a failure, a strip for warnings, and
 * a dialog for images that failed. The components keep no state. Text comes in as props and clicks
 * go out through callbacks, so the parent decides when a strip or the dialog disappears.
 */
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Modal } from "../../kit/modal.js";

interface SyncNoticesProps {
  /**
   * Null shows no strip. It is independent of `warnings`, so both strips can be visible together,
   * and only the one for warnings has a dismiss button.
   */
  failure: string | null;
  warnings: readonly string[];
  onDismissWarnings: () => void;
}

/** Shows what went wrong in the last sync. */
export function SyncNotices({ failure, warnings, onDismissWarnings }: SyncNoticesProps) {
  return (
    <>
      {failure && (
        <Failure className="shrink-0 border-b border-hairline bg-blocked/10 px-4 py-2">{failure}</Failure>
      )}
      {warnings.length > 0 && (
        <div className="flex shrink-0 items-center gap-2 border-b border-hairline bg-warn/10 py-1 pr-2 pl-4">
          <p role="status" className="min-w-0 flex-1 wrap-anywhere">
            {`Synced with warnings: ${warnings.join("; ")}`}
          </p>
          <IconButton label="Dismiss" size="sm" onClick={onDismissWarnings}>
            <Icon name="close" />
          </IconButton>
        </div>
      )}
    </>
  );
}

interface ImagesFailedDialogProps {
  message: string;
  /**
   * False disables only the button that syncs without images. Cancel still works.
   */
  maySync: boolean;
  onSyncWithoutImages: () => void;
  onClose: () => void;
}

/**
 * The modal is open for as long as this is mounted, so the parent has to unmount it in response to
 * `onClose`. Cancel and the modal's own way of closing share that callback.
 */
export function ImagesFailedDialog(props: ImagesFailedDialogProps) {
  const { message, maySync, onSyncWithoutImages, onClose } = props;
  return (
    <Modal
      open
      size="sm"
      title="Sync images failed"
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" onClick={onClose}>
            Cancel
          </Button>
          <Button type="button" variant="primary" size="sm" disabled={!maySync} onClick={onSyncWithoutImages}>
            Sync without images
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p className="wrap-anywhere">{message}</p>
        <p className="text-warn">
          Syncing without images writes a text-only blueprint document: it deletes the blueprint's{" "}
          <code className="font-mono">.assets</code> folder from the linked directory — including board images
          from an earlier successful sync — and strips the image references out of the markdown.
        </p>
      </div>
    </Modal>
  );
}
