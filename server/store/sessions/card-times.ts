import { ownValue } from "../../../common/json.js";
import type { SessionRecord, TimeLogged } from "../../../common/records/session.js";
import type { ListedEntry } from "../../../common/time/time-log.js";
import { readStateFile, UNCHANGED } from "../json-file.js";
import { getCardTimesPath } from "../paths.js";
import { updateProjectFile } from "../projects/project-file.js";

/** What is known about a card's hours. This is kept as long as the card exists, unlike the record of a session. */
export interface CardTimes {
  /**
   * How much of the card's clock is settled: this time is logged, belongs to Focus or a colleague, or nobody worked in
   * it.
   */
  throughMs?: number | undefined;
  /**
   * The start of open time that no session's record covers: the user was told about it but hasn't logged it, or it came
   * from another board.
   */
  since?: string | undefined;
  /** The card's clock when this machine stopped working on the card. The time after that is a colleague's work. */
  rest?: { clockMs: number; at: string } | undefined;
  /** Up to this time, in milliseconds, idle time has already been subtracted. */
  stoodUntil?: number | undefined;
  /**
   * The card's time is being logged, or the user is being told about it. After a kill, the next server continues with
   * that.
   */
  isUnsettled?: true | undefined;
  /** The last entry. With `isUnsure`, an earlier version didn't know whether the tracker has it. */
  logged?: TimeLogged & { isUnsure?: true };
  /**
   * An entry that got no answer, and what is stored here if the tracker has it after all. Check that before sending
   * another one.
   */
  lost?: {
    entry: ListedEntry;
    found: Pick<CardTimes, "throughMs" | "logged">;
    /** How long the agent had worked, if the entry is for an agent that records its own runs. */
    runMs?: number | undefined;
    /** The tracker couldn't be asked either, so the user was told to check there. */
    isUnsure?: true;
  };
  /** A Teamwork task that was created for an entry, which then failed. The next attempt uses this task. */
  task?: { id: number; projectId: number } | undefined;
  /**
   * The id of an entry that failed. The next attempt uses the same id, because some services accept each id only once.
   */
  triedAs?: string;
  /**
   * The entry id for the time from `since` on, if the card came from another board, where it had another id. Some
   * services accept each entry id only once.
   */
  named?: { entryId: string; since: string };
  /**
   * When a comment was last posted on the card's ticket from here, and the draft that the user was told about or has
   * read.
   */
  comment?: { postedAt?: string; readAs?: string };
  /** The time that the user was told about or doesn't want to log, and how much time the card had then. */
  told?: { entryId: string; clockMs: number };
}

/** By card id. */
type TimesOfCards = Record<string, CardTimes>;

export async function readCardTimes(slug: string, cardId: string): Promise<CardTimes> {
  const { value } = await readStateFile<TimesOfCards>(getCardTimesPath(slug));
  return ownValue(value ?? {}, cardId) ?? {};
}

export async function changeCardTimes(
  slug: string,
  cardId: string,
  change: (times: CardTimes) => CardTimes,
): Promise<CardTimes> {
  const state = await updateProjectFile<TimesOfCards>(slug, getCardTimesPath(slug), (cards) => ({
    ...cards,
    [cardId]: change(ownValue(cards ?? {}, cardId) ?? {}),
  }));
  return ownValue(state.value ?? {}, cardId) ?? {};
}

/** Returns the entry that was made after `since`, if there is one. An older entry is for other hours. */
export function entrySince({ logged }: CardTimes, since: string): CardTimes["logged"] {
  return logged && Date.parse(logged.at) >= Date.parse(since) ? logged : undefined;
}

/** Returns when the time after this entry begins. */
export function timeAfter({ at }: Pick<TimeLogged, "at">): string {
  return new Date(Date.parse(at) + 1).toISOString();
}

/**
 * Returns when a comment was last posted for the card. Null if there was none. Earlier versions stored this with the
 * session.
 */
export function commentedAt(
  { comment }: CardTimes,
  session: Pick<SessionRecord, "ticketCommentPosted"> | null,
): string | null {
  return comment?.postedAt ?? session?.ticketCommentPosted?.at ?? null;
}

/** Call this when the user has dealt with open time. The card's next session then no longer counts it. */
export async function dropOpenTime(slug: string, cardId: string): Promise<void> {
  if (!(await readCardTimes(slug, cardId)).since) return;
  await changeCardTimes(slug, cardId, ({ since: _, ...times }) => times);
}

/** Returns the cards whose time was still being logged or reported when the last server ended. */
export async function unsettledCards(slug: string): Promise<string[]> {
  const { value } = await readStateFile<TimesOfCards>(getCardTimesPath(slug));
  return Object.entries(value ?? {}).flatMap(([cardId, { isUnsettled }]) => (isUnsettled ? cardId : []));
}

/** Removes the times of a card that is gone, because another card may get its id. */
export async function forgetCardTimes(slug: string, cardId: string): Promise<void> {
  // Most cards have no times, and every change takes the file's lock.
  if (Object.keys(await readCardTimes(slug, cardId)).length === 0) return;
  await updateProjectFile<TimesOfCards>(slug, getCardTimesPath(slug), (cards) => {
    if (!cards || !Object.hasOwn(cards, cardId)) return UNCHANGED;
    const { [cardId]: _, ...others } = cards;
    return others;
  });
}
