import type { ListedEntry, Sending } from "../../common/time/time-log.js";
import { TIME_LOGGED } from "../../common/time/time-log.js";
import { TIME_TRACKERS, type TimeDestination } from "../../common/time/trackers.js";
import { RpcError } from "../lib/rpc-error.js";

/** A Teamwork task that was made for hours. */
export interface MadeTask {
  id: number;
  projectId: number;
}

/**
 * What holds hours until a tracker has them: a card, or the time sheet of a session in Focus. Nobody sends or changes
 * them but `TimeLogger`.
 */
export interface HoursRecord {
  /** The project and the card, or "focus" and the session. */
  place: readonly [string, string];
  /** The entry that is on its way, or whose answer got lost, and the task that was made for one that then failed. */
  read(): Promise<{ lost?: ListedEntry | undefined; task?: MadeTask | undefined }>;
  /** Fails unless all hours that the person saw are still open. `found`: this tracker had some already. */
  claim(found: TimeDestination | null): Promise<void>;
  keepTask(task: MadeTask): Promise<void>;
  /** "isUnsure": the tracker could not be asked either whether the entry is there. */
  noteLost(entry: ListedEntry, isUnsure?: boolean): Promise<void>;
  /** The tracker has the lost entry. */
  keepLost(): Promise<void>;
  /** It has not. */
  forgetLost(): Promise<void>;
  markLogged(destination: TimeDestination): Promise<void>;
}

export interface HoursToSend<T> {
  destination: TimeDestination;
  send(sending: Sending, record: HoursRecord): Promise<T>;
  /** The tracker has the entry of an earlier try, whose answer got lost. What follows an entry was left open then. */
  onFound?(): Promise<void>;
}

export function loggedAlready(tracker: TimeDestination, what = "this time"): RpcError {
  const sentence = `Logged already: ${TIME_TRACKERS[tracker]} has ${what}. Nothing was sent twice.`;
  return new RpcError("CONFLICT", sentence, { type: TIME_LOGGED });
}
