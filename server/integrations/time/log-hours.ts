import type { ListedEntry, Sending } from "../../../common/time/time-log.js";
import { TIME_TRACKERS, type TimeDestination } from "../../../common/time/trackers.js";
import type { HoursRecord, HoursToSend } from "../../agents/hours-record.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { withNamedLock } from "../../store/named-lock.js";
import { EntryLostError } from "./lost-entry.js";
import { configuredTimeDestinations, readTimeConfig } from "./time-settings.js";
import { TRACKERS } from "./trackers.js";

/** A task is made first, and a silent tracker is asked several things, each for 10 s. */
const HOURS_LOCK = { staleMs: 5_000, patienceMs: 120_000 };

/** A busy tracker can take an entry long after everybody has stopped waiting for it. */
const LATE_MS = 2 * 60_000;

/** The tracker has no such entry, and may still be taking it. */
export class StillPendingError extends RpcError {
  constructor(
    tracker: TimeDestination,
    readonly lateMs: number,
  ) {
    const sentence = `${TIME_TRACKERS[tracker]} did not answer in time, and may still take this time. Try again in two minutes.`;
    super("CONFLICT", sentence);
  }
}

/** Whatever sends or changes the hours of a record does it here, one after another, also in the process of a hook. */
export function withHoursLock<T>({ place }: HoursRecord, task: () => Promise<T>): Promise<T> {
  return withNamedLock(`hours-${place.join("-")}`, task, HOURS_LOCK);
}

/** Logs hours as a person wants it: once, and only what they saw. */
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
    // The entry is there: nothing here makes that a failure. Unmarked, it is found by whoever sends it again.
    await record.markLogged(destination).catch((error: unknown) => {
      logWarning("time-log", `${record.place.join("/")}: logged, but not marked: ${errorMessage(error)}`);
    });
    return sent;
  });
}

/** Changes hours that may be on their way. */
export function changeHours<T>(record: HoursRecord, change: () => Promise<T>): Promise<T> {
  return withHoursLock(record, async () => {
    // Once it has arrived, the change is refused like that of all logged hours.
    if (!(await findLostOrRefuse(record))) await record.forgetLost();
    return change();
  });
}

/** An entry counts as lost from the moment when it leaves: this process may be killed before the answer comes. */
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
  // The tracker has refused it.
  if (!(error instanceof EntryLostError)) return record.forgetLost();
  const { entry, isMissing, isPending } = error;
  await record.noteLost(isPending ? pending(entry) : entry, !isMissing);
}

/** The tracker that has the entry whose answer got lost. Null when it has none, or none was lost. */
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
    // Who disconnected the tracker, or sends the hours elsewhere, was told to look there.
    const isElsewhere = lost && destination !== undefined && destination !== lost.tracker;
    if (!lost || isElsewhere || !(await isSetUp(lost.tracker))) return null;
    logWarning("time-log", `${record.place.join("/")}: ${errorMessage(error)}`);
    const sentence = `${TIME_TRACKERS[lost.tracker]} may have this time already. Try again when it answers.`;
    throw new RpcError("CONFLICT", sentence);
  }
}

async function isSetUp(tracker: TimeDestination): Promise<boolean> {
  return configuredTimeDestinations((await readTimeConfig()).stored).includes(tracker);
}
