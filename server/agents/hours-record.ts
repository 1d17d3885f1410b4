import type { ListedEntry, Sending } from "../../common/time/time-log.js";
import { TIME_LOGGED } from "../../common/time/time-log.js";
import { TIME_TRACKERS, type TimeDestination } from "../../common/time/trackers.js";
import { RpcError } from "../lib/rpc-error.js";

/** A Teamwork task that was created for logging hours. */
export interface MadeTask {
  id: number;
  projectId: number;
}

/**
 * Hours that are kept until a time tracker has them: those of a card, or of a Focus session's time sheet. Only
 * `TimeLogger` sends or changes them.
 */
export interface HoursRecord {
  /** The project's slug and the card's id, or "focus" and the session's id. */
  owner: readonly [string, string];
  /**
   * `lost` is the entry that is being sent or got no response. `task` is the Teamwork task of an earlier entry that
   * failed.
   */
  read(): Promise<{ lost?: ListedEntry | undefined; task?: MadeTask | undefined }>;
  /**
   * Checks the hours right before they are sent. Throws if hours that the user saw have been logged or changed since.
   * `found` is the tracker that turned out to have the lost entry, or null.
   */
  claim(found: TimeDestination | null): Promise<void>;
  keepTask(task: MadeTask): Promise<void>;
  /**
   * Records the lost entry, which is being sent or got no response. `isUnsure` means that the tracker couldn't be asked
   * whether it has the entry.
   */
  noteLost(entry: ListedEntry, isUnsure?: boolean): Promise<void>;
  /** Marks the hours of the lost entry as logged, because the tracker has it. */
  keepLost(): Promise<void>;
  /** Forgets the lost entry, because the tracker doesn't have it. */
  forgetLost(): Promise<void>;
  markLogged(destination: TimeDestination): Promise<void>;
}

export interface HoursToSend<T> {
  destination: TimeDestination;
  send(sending: Sending, record: HoursRecord): Promise<T>;
  /**
   * Called if the tracker has the entry of an earlier attempt that got no response. Does the steps that should have
   * followed that entry.
   */
  onFound?(): Promise<void>;
}

export function loggedAlready(tracker: TimeDestination, what = "this time"): RpcError {
  const sentence = `Logged already: ${TIME_TRACKERS[tracker]} has ${what}. Nothing was logged twice.`;
  return new RpcError("CONFLICT", sentence, { type: TIME_LOGGED });
}
