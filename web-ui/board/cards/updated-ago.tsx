/*
 * Shows how long ago a card was updated, as a text that useAge derives from the current time, or
 * nothing if that text is empty.
 */
import { timeAgo } from "../../shell/card-texts.js";
import { useAge } from "../../shell/clock.js";
import { dayTimeText } from "../../shell/dates.js";

export function UpdatedAgo({ updatedAt }: { updatedAt: string }) {
  const ago = useAge((now) => timeAgo(updatedAt, now));
  if (!ago) return null;
  return (
    <span
      title={`Last updated ${dayTimeText(updatedAt)}`}
      className="digits ml-auto shrink-0 text-label text-faint"
    >
      {`Updated ${ago}`}
    </span>
  );
}
