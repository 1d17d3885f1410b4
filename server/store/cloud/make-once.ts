import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { digestOf } from "../../lib/digest.js";
import { isFresh } from "../../lib/fresh.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { tellMore } from "../../lib/rpc-error.js";
import type { CloudAccess } from "../context.js";
import { readStateFile, updateJsonFile } from "../json-file.js";
import { getAskedToMakePath } from "../paths.js";
import { CloudError, isSilence } from "./cloud-error.js";

/** Nobody presses the same button again later than this and means the same thing. */
const KEPT_MS = 24 * 3_600_000;
/** The clocks of this machine and of the cloud may differ. */
const CLOCKS_MS = 60_000;

export const MAY_BE_DONE = "It may have been done all the same. Try again: it won't be done twice.";

interface NewThing<T> {
  /** The same again is the same wish: its kind, its place and its words. */
  wish: readonly unknown[];
  make(): Promise<T>;
  /** What an earlier try has made `since` then, in milliseconds; null when there is none. */
  find(since: number): Promise<T | null>;
}

/** When each wish was first sent, by its hash, while its answer is not known. */
type Asked = Record<string, number>;

const making = new KeyedQueue();

/**
 * Has the team cloud make something that may not be there twice, such as a reply to a client. That it was asked for is
 * written down before: after a lost answer or a killed server, the next try looks for it first.
 */
export function makeOnce<T>({ workersUrl }: CloudAccess, { wish, make, find }: NewThing<T>): Promise<T> {
  const text = JSON.stringify([withoutTrailingSlashes(workersUrl), ...wish]);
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
      // Who keeps silent now will do so for the next question, too.
      const made = isSilence(error) ? null : await find(since).catch(() => null);
      if (made !== null) return settled(key, made);
      throw tellMore(error, MAY_BE_DONE);
    }
  });
}

/** Whether two texts say the same. The cloud may keep fewer blanks. */
export function isSameText(one: string | null | undefined, other: string | null | undefined): boolean {
  const [first, second] = [one, other].map((text) => (text ?? "").replace(/\s+/g, " ").trim());
  return first === second;
}

/** Whether the team cloud has made a record since then. Some of its times name no zone, and are in UTC. */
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
  const state = await readStateFile<Asked>(getAskedToMakePath()).catch(() => null);
  const asked = state?.value?.[key];
  return typeof asked === "number" && isFresh(asked, KEPT_MS) ? asked : null;
}

/** Null forgets it. Without the note nobody is kept from writing. */
async function note(key: string, since: number | null): Promise<void> {
  const isOpen = ([other, asked]: [string, number]) => other !== key && isFresh(asked, KEPT_MS);
  await updateJsonFile<Asked>(getAskedToMakePath(), (stored) => ({
    ...Object.fromEntries(Object.entries(stored ?? {}).filter(isOpen)),
    ...(since !== null && { [key]: since }),
  })).catch((error: unknown) => logFailure("team-cloud", "could not note what was asked for", error));
}
