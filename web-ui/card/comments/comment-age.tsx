import { useAge } from "../../shell/clock.js";
import { dayText, dayTimeText } from "../../shell/dates.js";

const MINUTE_MS = 60_000;

/** Returns how long ago a comment was written. From a week on, returns its date instead. */
export function commentAge(iso: string, now: number, withTime = true): string {
  const then = new Date(iso);
  const elapsed = now - then.getTime();
  if (Number.isNaN(elapsed)) return iso;
  if (elapsed < MINUTE_MS) return "just now";
  const minutes = Math.round(elapsed / MINUTE_MS);
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return `${hours}h ago`;
  const days = Math.round(hours / 24);
  if (days < 7) return `${days}d ago`;
  return withTime ? dayTimeText(then) : dayText(then);
}

export function CommentAge({ iso, withTime }: { iso: string; withTime?: boolean }) {
  const text = useAge((now) => commentAge(iso, now, withTime));
  return (
    <time dateTime={iso} title={iso} className="digits shrink-0 text-label text-faint">
      {text}
    </time>
  );
}
