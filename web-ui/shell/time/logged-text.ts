import { TIME_TRACKERS } from "../../../common/time/trackers.js";
import type { OpenTime } from "./use-timed-card.js";

/** Says where and when time of the card was logged before, or may have been. Null if none was. */
export function loggedText({ logged }: Pick<OpenTime, "logged">): string | null {
  if (!logged) return null;
  const tracker = TIME_TRACKERS[logged.destination];
  const day = new Date(logged.at).toLocaleDateString(undefined, { day: "numeric", month: "long" });
  if (!logged.isUnsure) return `Logged to ${tracker} on ${day}.`;
  return `${tracker} did not answer on ${day}, so the entry may be there already. Look there first.`;
}
