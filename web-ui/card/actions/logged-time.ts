/*
 * Formats milliseconds as hours and minutes: 5_400_000 gives "1h 30m".
 */
import { splitMinutes } from "../../../common/time/clock.js";

const MINUTE_MS = 60_000;

export function formatLoggedTime(ms: number): string {
  const { hours, minutes } = splitMinutes(ms / MINUTE_MS);
  return `${hours}h ${minutes}m`;
}
