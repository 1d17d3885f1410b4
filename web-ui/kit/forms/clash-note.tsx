import { Button } from "../button.js";

export interface ClashNoteProps {
  /** The field's label. */
  label: string;
  /** The stored text, which contains the change from elsewhere. */
  stored: string;
  onKeep: () => void;
  onGiveUp: () => void;
}

/**
 * Shown next to a field whose text wasn't saved because it was also changed elsewhere. The user decides which text to
 * keep.
 */
export function ClashNote({ label, stored, onKeep, onGiveUp }: ClashNoteProps) {
  return (
    <section
      aria-label={`${label}, changed elsewhere`}
      className="flex basis-full flex-col items-start gap-2 rounded-card border border-warn/40 p-3 text-left"
    >
      <p className="text-label text-warn">{`${label} was changed elsewhere meanwhile. By now it says:`}</p>
      <div className="max-h-40 w-full overflow-y-auto whitespace-pre-wrap wrap-anywhere">
        {stored || <span className="text-muted">Nothing</span>}
      </div>
      <div className="flex flex-wrap gap-2">
        <Button type="button" size="sm" onClick={onKeep}>
          Keep mine
        </Button>
        <Button type="button" size="sm" onClick={onGiveUp}>
          Use this one
        </Button>
      </div>
    </section>
  );
}
