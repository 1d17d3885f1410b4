import { Button } from "../../kit/button.js";
import { FolderBrowser } from "../../kit/folders/folder-browser.js";
import { useFolderBrowser } from "../../kit/folders/use-folder-browser.js";

interface InlineFolderBrowserProps {
  startPath: string;
  /**
   * "current": the folder that the list starts in can be picked at once. "entry": the user must first select or open a
   * folder.
   */
  pickMode: "current" | "entry";
  confirmLabel: string;
  onCancel: () => void;
  onConfirm: (path: string) => void;
}

export function InlineFolderBrowser(props: InlineFolderBrowserProps) {
  const { startPath, pickMode, confirmLabel, onCancel, onConfirm } = props;
  const browser = useFolderBrowser(startPath);
  const { selected, current, hasMoved, open } = browser;
  // If no folder is selected in the list, the open one is picked. Its path is shown above the list.
  const choice = selected ?? (pickMode === "current" || hasMoved ? current : null);
  return (
    <div>
      <FolderBrowser browser={browser} className="h-64" />
      <div className="mt-2 flex items-center justify-end gap-2">
        {choice === null && <p className="mr-auto text-muted">Click a folder in the list</p>}
        <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
          Close list
        </Button>
        <Button
          type="button"
          size="sm"
          disabled={selected === null}
          onClick={() => selected && open(selected)}
        >
          Open
        </Button>
        <Button
          type="button"
          size="sm"
          variant="primary"
          disabled={choice === null}
          onClick={() => choice !== null && onConfirm(choice)}
        >
          {confirmLabel}
        </Button>
      </div>
    </div>
  );
}
