import { Button } from "../../kit/button.js";
import { FolderBrowser } from "../../kit/folders/folder-browser.js";
import { useFolderBrowser } from "../../kit/folders/use-folder-browser.js";

interface InlineFolderBrowserProps {
  startPath: string;
  /** Whether the listed folder itself may be picked, or only one out of the list. */
  pickMode: "current" | "entry";
  confirmLabel: string;
  onCancel: () => void;
  onConfirm: (path: string) => void;
}

export function InlineFolderBrowser(props: InlineFolderBrowserProps) {
  const { startPath, pickMode, confirmLabel, onCancel, onConfirm } = props;
  const browser = useFolderBrowser(startPath);
  const { selected, current, open } = browser;
  // What the browser names at its top is what is picked.
  const choice = selected ?? (pickMode === "current" ? current : null);
  return (
    <div>
      <FolderBrowser browser={browser} className="h-64" />
      <div className="mt-2 flex justify-end gap-2">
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
