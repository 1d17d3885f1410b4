import { useAge } from "../../shell/clock.js";
import { formatDayTime } from "./day-time.js";

/** Shows a time, and updates itself, for example from "Today" to "Yesterday". */
export function DayTime({ iso }: { iso: string }) {
  const text = useAge((now) => formatDayTime(iso, new Date(now)));
  return (
    <time dateTime={iso} className="digits shrink-0">
      {text}
    </time>
  );
}
