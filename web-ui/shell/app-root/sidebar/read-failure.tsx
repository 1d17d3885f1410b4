/*
 * Shows a failure text with a warning stripe and a button to try again, which is left out if the
 * text is SILENCE.
 */
import { Button } from "../../../kit/button.js";
import { SILENCE } from "../../../kit/read-failure.js";
import { ToneStripe } from "../../../kit/surface-card.js";

/** Says that data couldn't be loaded, above the data that was loaded before. */
export function ReadFailure({ text, onTryAgain }: { text: string; onTryAgain: () => void }) {
  // The status role lets a screen reader announce the text without moving the focus.
  return (
    <div
      role="status"
      className="relative mb-1.5 flex flex-col items-start gap-1 rounded-control bg-surface-2 py-2 pr-2 pl-3 text-label"
    >
      <ToneStripe tone="warn" />
      <p className="text-ink wrap-anywhere">{text}</p>
      {text !== SILENCE && (
        <Button type="button" variant="ghost" size="sm" className="-ml-2.5" onClick={onTryAgain}>
          Try again
        </Button>
      )}
    </div>
  );
}
