import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { digestOf } from "../../lib/digest.js";
import { isFresh } from "../../lib/fresh.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { appendSentence } from "../../lib/rpc-error.js";
import type { CloudAccess } from "../context.js";
import { readStateFile, updateJsonFile } from "../json-file.js";
import { getAskedToMakePath } from "../paths.js";
import { CloudError, isSilence } from "./cloud-error.js";

/** If the user presses the same button again after this time, they want a new record. */
const KEPT_MS = 24 * 3_600_000;
/** By how much the clocks of this machine and of the cloud may differ. */
const CLOCKS_MS = 60_000;

export const MAY_BE_DONE = "It may have worked anyway. Try again: nothing happens twice.";

interface NewRecord<T> {
  /** Identifies the request by its kind, its target and its text. Requests with the same values count as one. */
  dedupeKey: readonly unknown[];
  make(): Promise<T>;
  /** Returns what an earlier attempt has created after `since`, in milliseconds. Null if there is nothing. */
  find(since: number): Promise<T | null>;
}

/** When each request without an answer was first sent, by its hash. */
type UnansweredRequests = Record<string, number>;

const making = new KeyedQueue();

/**
 * Lets the team cloud create something that must not exist twice, such as a reply to a client. Notes the request before
 * sending it. If the answer is lost or the server is killed, the next attempt then checks whether the record already
 * exists.
 */
export function makeOnce<T>(
  { workersUrl }: CloudAccess,
  { dedupeKey, make, find }: NewRecord<T>,
): Promise<T> {
  const text = JSON.stringify([withoutTrailingSlashes(workersUrl), ...dedupeKey]);
  const key = digestOf(text);
  return making.run(key, async () => {
    const asked = await whenAsked(key);
    const known = asked === null ? null : await find(asked);
    if (known !== null) return settled(key, known);
    const since = asked ?? Date.now() - CLOCKS_MS;
    await note(key, since);
    try {
      return await settled(key, await make());
    } catch (error) {
      if (!(error instanceof CloudError) || !error.mayHaveHappened) {
        await note(key, null);
        throw error;
      }
      // Don't search for the record if the cloud was silent, because it won't answer the next request either.
      const made = isSilence(error) ? null : await find(since).catch(() => null);
      if (made !== null) return settled(key, made);
      throw appendSentence(error, MAY_BE_DONE);
    }
  });
}

/** Checks whether two texts are the same except for white space, because the cloud may remove some. */
export function isSameText(one: string | null | undefined, other: string | null | undefined): boolean {
  const [first, second] = [one, other].map((text) => (text ?? "").replace(/\s+/g, " ").trim());
  return first === second;
}

/**
 * Checks whether the team cloud created a record after `since`. Some of the cloud's times name no zone and are in UTC.
 */
export function isMadeSince(time: string | number | undefined, since: number): boolean {
  if (typeof time !== "string") return Number(time) >= since;
  const isBare = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d(\.\d+)?$/.test(time);
  return Date.parse(isBare ? `${time.replace(" ", "T")}Z` : time) >= since;
}

async function settled<T>(key: string, made: T): Promise<T> {
  await note(key, null);
  return made;
}

async function whenAsked(key: string): Promise<number | null> {
  const state = await readStateFile<UnansweredRequests>(getAskedToMakePath()).catch(() => null);
  const asked = state?.value?.[key];
  return typeof asked === "number" && isFresh(asked, KEPT_MS) ? asked : null;
}

/**
 * Notes when the request was first sent. Null removes the note. Never throws, because the request also works without a
 * note.
 */
async function note(key: string, since: number | null): Promise<void> {
  const isOpen = ([other, asked]: [string, number]) => other !== key && isFresh(asked, KEPT_MS);
  await updateJsonFile<UnansweredRequests>(getAskedToMakePath(), (stored) => ({
    ...Object.fromEntries(Object.entries(stored ?? {}).filter(isOpen)),
    ...(since !== null && { [key]: since }),
  })).catch((error: unknown) => logFailure("team-cloud", "could not note what was asked for", error));
}
