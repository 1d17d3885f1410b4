import { ownValue } from "../../../common/json.js";
import type { SessionRecord, TimeLogged } from "../../../common/records/session.js";
import type { ListedEntry } from "../../../common/time/time-log.js";
import { readStateFile, UNCHANGED } from "../json-file.js";
import { getCardTimesPath } from "../paths.js";
import { updateProjectFile } from "../projects/project-file.js";

/** What is known about a card's hours. This is kept as long as the card exists, unlike the record of a session. */
export interface CardTimes {
  /**
   * How much of the card's time In Progress needs no entry any more, because it is logged, belongs to Focus or a
   * colleague, or nobody worked in it.
   */
  throughMs?: number | undefined;
  /**
   * The start of unlogged time that no session's record covers: the user was told about it but hasn't logged it, or it
   * came from another board.
   */
  since?: string | undefined;
  /** The card's time In Progress when this machine stopped working on it. What is added later is a colleague's work. */
  rest?: { clockMs: number; at: string } | undefined;
  /** The time, in milliseconds, up to which idle time has already been subtracted from the card's hours. */
  stoodUntil?: number | undefined;
  /**
   * Whether the card's time is being logged or reported to the user. If the server is killed in the meantime, the next
   * server finishes that.
   */
  isUnsettled?: true | undefined;
  /** The last entry. `isUnsure` means that an earlier version didn't know whether the tracker has the entry. */
  logged?: TimeLogged & { isUnsure?: true };
  /**
   * An entry that was sent, but not confirmed. If the tracker has it after all, `found` is stored in this record. Check
   * that before sending another entry.
   */
  lost?: {
    entry: ListedEntry;
    found: Pick<CardTimes, "throughMs" | "logged">;
    /** How long the agent had worked, if the entry is for an agent that records its own runs. */
    runMs?: number | undefined;
    /** Whether the user was told to check in the tracker, because we couldn't. */
    isUnsure?: true;
  };
  /** A Teamwork task that was created for an entry, which then failed. The next attempt uses this task. */
  task?: { id: number; projectId: number } | undefined;
  /**
   * The id of an entry that failed. The next attempt uses the same id, because some services accept each id only once.
   */
  triedAs?: string;
  /**
   * The id of the entry for the time from `since` on, if the card came from another board. It is the same id as on that
   * board, because an entry may already have been sent with it, and some services accept each id only once.
   */
  named?: { entryId: string; since: string };
  /**
   * When this machine last posted a comment on the card's ticket, and the draft that the user was told about or has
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

/**
 * Call this when the user has dealt with the card's unlogged time. The card's next session then no longer counts it.
 */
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
  // Check this first, because most cards have no times, and every change takes the file's lock.
  if (Object.keys(await readCardTimes(slug, cardId)).length === 0) return;
  await updateProjectFile<TimesOfCards>(slug, getCardTimesPath(slug), (cards) => {
    if (!cards || !Object.hasOwn(cards, cardId)) return UNCHANGED;
    const { [cardId]: _, ...others } = cards;
    return others;
  });
}
