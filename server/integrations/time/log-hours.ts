import type { ListedEntry, Sending } from "../../../common/time/time-log.js";
import { TIME_TRACKERS, type TimeDestination } from "../../../common/time/trackers.js";
import type { HoursRecord, HoursToSend } from "../../agents/hours-record.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { withNamedLock } from "../../store/named-lock.js";
import { EntryLostError } from "./lost-entry.js";
import { configuredTimeDestinations, readTimeConfig } from "./time-settings.js";
import { TRACKERS } from "./trackers.js";

/**
 * Wait long for this lock, because its holder may create a task first, and a silent tracker takes 10 s for each of
 * several requests.
 */
const HOURS_LOCK = { staleMs: 5_000, patienceMs: 120_000 };

/** A busy tracker may create an entry this long after we stopped waiting for it. */
const LATE_MS = 2 * 60_000;

/** The tracker doesn't have the entry, but may still be creating it. */
export class StillPendingError extends RpcError {
  constructor(
    tracker: TimeDestination,
    readonly lateMs: number,
  ) {
    const sentence = `${TIME_TRACKERS[tracker]} did not answer in time, and may still take this time. Try again in two minutes.`;
    super("CONFLICT", sentence);
  }
}

/**
 * Runs a task that sends or changes a record's hours, one at a time. The lock is for all processes, because agents'
 * hooks do that too.
 */
export function withHoursLock<T>({ owner }: HoursRecord, task: () => Promise<T>): Promise<T> {
  return withNamedLock(`hours-${owner.join("-")}`, task, HOURS_LOCK);
}

/**
 * Logs the hours that the user has confirmed in a form. Throws if they have been logged or changed since the user saw
 * them, so that nothing is logged twice.
 */
export function logHours<T>(
  record: HoursRecord,
  { destination, send, onFound }: HoursToSend<T>,
  signal: AbortSignal,
): Promise<T> {
  return withHoursLock(record, async () => {
    const found = await findLostOrRefuse(record, destination);
    if (found === destination) await onFound?.();
    await record.claim(found);
    const sent = await sendHours(record, (sending) => send(sending, record), signal);
    // The entry exists, so this must not fail. If the hours aren't marked, the next attempt finds the entry.
    await record.markLogged(destination).catch((error: unknown) => {
      logWarning("time-log", `${record.owner.join("/")}: logged, but not marked: ${errorMessage(error)}`);
    });
    return sent;
  });
}

/** Changes hours that may be on their way to a tracker. */
export function changeHours<T>(record: HoursRecord, change: () => Promise<T>): Promise<T> {
  return withHoursLock(record, async () => {
    // If the tracker turns out to have the hours, they are marked as logged here. `change` then refuses to edit them.
    if (!(await findLostOrRefuse(record))) await record.forgetLost();
    return change();
  });
}

/** Sends an entry. Notes it as lost before that, because this process may be killed before the response comes. */
export async function sendHours<T>(
  record: HoursRecord,
  send: (sending: Sending) => Promise<T>,
  signal: AbortSignal,
): Promise<T> {
  const pending = (entry: ListedEntry): ListedEntry => {
    return { ...entry, mayComeUntil: new Date(Date.now() + LATE_MS).toISOString() };
  };
  try {
    return await send({ signal, onSend: (entry) => record.noteLost(pending(entry)) });
  } catch (error) {
    await noteFailure(record, error, pending).catch(() => undefined);
    throw error;
  }
}

async function noteFailure(
  record: HoursRecord,
  error: unknown,
  pending: (entry: ListedEntry) => ListedEntry,
): Promise<void> {
  // Any other error means that the tracker has refused the entry, so it isn't lost.
  if (!(error instanceof EntryLostError)) return record.forgetLost();
  const { entry, isMissing, isPending } = error;
  await record.noteLost(isPending ? pending(entry) : entry, !isMissing);
}

/**
 * Returns the tracker that has the entry whose response got lost. Null if the tracker doesn't have it, or if no entry
 * was lost.
 */
export async function findLost(record: HoursRecord): Promise<TimeDestination | null> {
  const { lost } = await record.read();
  if (!lost) return null;
  const { stored } = await readTimeConfig();
  if (!(await TRACKERS[lost.tracker].hasEntry(lost, stored))) {
    const lateMs = Date.parse(lost.mayComeUntil ?? "") - Date.now();
    if (lateMs > 0) throw new StillPendingError(lost.tracker, Math.min(lateMs, LATE_MS));
    return null;
  }
  await record.keepLost();
  return lost.tracker;
}

async function findLostOrRefuse(
  record: HoursRecord,
  destination?: TimeDestination,
): Promise<TimeDestination | null> {
  try {
    return await findLost(record);
  } catch (error) {
    if (error instanceof StillPendingError) throw error;
    const { lost } = await record.read();
    // If the user has disconnected that tracker or now logs elsewhere, they were already told to check there.
    const isElsewhere = lost && destination !== undefined && destination !== lost.tracker;
    if (!lost || isElsewhere || !(await isSetUp(lost.tracker))) return null;
    logWarning("time-log", `${record.owner.join("/")}: ${errorMessage(error)}`);
    const sentence = `${TIME_TRACKERS[lost.tracker]} may have this time already. Try again when it answers.`;
    throw new RpcError("CONFLICT", sentence);
  }
}

async function isSetUp(tracker: TimeDestination): Promise<boolean> {
  return configuredTimeDestinations((await readTimeConfig()).stored).includes(tracker);
}
