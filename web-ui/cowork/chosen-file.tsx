import { Button } from "../kit/button.js";
import { Icon } from "../kit/icon.js";

interface ChosenFileProps {
  filename: string;
  /** Needed if there are several files, so that screen readers can tell the buttons apart. */
  removeLabel?: string;
  onRemove: () => void;
}

/** A file that was uploaded for a request. */
export function ChosenFile({ filename, removeLabel, onRemove }: ChosenFileProps) {
  return (
    <div className="flex max-w-full items-center gap-2">
      <Icon name="paperclip" className="size-3.5 text-faint" />
      <span title={filename} className="min-w-0 truncate">
        {filename}
      </span>
      <Button type="button" size="sm" variant="ghost" aria-label={removeLabel} onClick={onRemove}>
        Remove
      </Button>
    </div>
  );
}
