/*
 * Asks a tracker whom its saved key belongs to, and turns the outcome into a state and a text to
 * show. A thrown error counts as a refusal if its `status` is 401 or 403, and otherwise as a
 * failure to reach the service.
 */
import { isObject } from "../../../common/json.js";
import { TIME_TRACKERS, type TimeDestination } from "../../../common/time/trackers.js";
import { errorMessage } from "../../lib/log.js";
import { readTimeConfig } from "./time-settings.js";
import { TRACKERS } from "./trackers.js";

/** Whether a tracker accepts its saved key. */
export interface TrackerStatus {
  state: "missing" | "connected" | "refused" | "unreachable";
  text: string;
}

/** Short, because the settings page waits for this. */
const LIMIT_MS = 5_000;

export async function trackerStatus({ tracker }: { tracker: TimeDestination }): Promise<TrackerStatus> {
  const name = TIME_TRACKERS[tracker];
  const { secret, userName } = TRACKERS[tracker];
  try {
    const user = await userName((await readTimeConfig()).stored, LIMIT_MS);
    if (user === null) return { state: "missing", text: "Not configured" };
    // An empty name still means that the key was accepted, so only null may count as missing.
    return { state: "connected", text: user ? `Connected as ${user}` : "Connected" };
  } catch (error) {
    if (isObject(error) && (error.status === 401 || error.status === 403)) {
      return { state: "refused", text: `${name} did not accept this ${secret}.` };
    }
    // Drops a final full stop, because one is added below: "it answered 500" becomes "Could not
    // reach Teamwork: it answered 500."
    const reason = errorMessage(error).replace(/\.$/, "");
    const text = reason.startsWith("Could not reach") ? reason : `Could not reach ${name}: ${reason}`;
    return { state: "unreachable", text: `${text}.` };
  }
}
