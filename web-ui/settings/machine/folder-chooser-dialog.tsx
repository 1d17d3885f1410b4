/*
 * Lets the user browse to a folder in a modal and passes its path to the caller. The browsing
 * state is held here, so that the footer and the list work on the same choice.
 */
import { Button } from "../../kit/button.js";
import { FolderBrowser } from "../../kit/folders/folder-browser.js";
import { useFolderBrowser } from "../../kit/folders/use-folder-browser.js";
import { Modal } from "../../kit/modal.js";

export interface FolderChooserDialogProps {
  /** The folder that browsing starts in. Defaults to the home folder. */
  initialPath?: string;
  /**
   * Selecting doesn't call `onClose`, so the caller must also close the dialog here.
   */
  onSelect: (path: string) => void;
  onClose: () => void;
}

export function FolderChooserDialog({ initialPath, onSelect, onClose }: FolderChooserDialogProps) {
  const browser = useFolderBrowser(initialPath);
  // A selected folder takes precedence over the open one. If both are null, there is nothing to
  // submit and the button is disabled.
  const choice = browser.selected ?? browser.current;
  return (
    <Modal
      open
      size="lg"
      title="Choose a folder"
      onClose={onClose}
      footer={
        <>
          <span
            title={choice ?? undefined}
            className="mr-auto min-w-0 truncate font-mono text-label text-muted"
          >
            {choice ?? "Pick a folder"}
          </span>
          <Button type="button" variant="ghost" onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={choice === null}
            onClick={() => choice !== null && onSelect(choice)}
          >
            Select this folder
          </Button>
        </>
      }
    >
      <FolderBrowser browser={browser} className="h-80" />
    </Modal>
  );
}
