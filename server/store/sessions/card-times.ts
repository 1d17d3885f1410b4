import { ownValue } from "../../../common/json.js";
import type { SessionRecord, TimeLogged } from "../../../common/records/session.js";
import type { ListedEntry } from "../../../common/time/time-log.js";
import { readStateFile, UNCHANGED } from "../json-file.js";
import { getCardTimesPath } from "../paths.js";
import { updateProjectFile } from "../projects/project-file.js";

/** What became of a card's hours. It lives as long as the card, which no record of a session does. */
export interface CardTimes {
  /** So much of the card's clock is logged, or nobody's time of this machine: Focus has it, a colleague, or the night. */
  throughMs?: number | undefined;
  /** Since when there is open time that no session's record has: it was told and not logged, or comes from another board. */
  since?: string | undefined;
  /** The card's clock when this machine put it to rest. What it runs from then on is a colleague's work. */
  rest?: { clockMs: number; at: string } | undefined;
  /** Until then it is settled when nobody can have worked. */
  stoodUntil?: number | undefined;
  /** Its time is being logged or told. After a kill somebody goes on with it. */
  isUnsettled?: true | undefined;
  /** The last entry. Earlier versions have noted here, too, that nobody knew whether it is there. */
  logged?: TimeLogged & { isUnsure?: true };
  /** An entry after which no answer came, and what is true once it is found. Before another one is sent, somebody looks. */
  lost?: {
    entry: ListedEntry;
    found: Pick<CardTimes, "throughMs" | "logged">;
    /** How long an agent had worked by itself that notes its own runs. */
    runMs?: number | undefined;
    /** The tracker could not be asked either, so somebody was told to look there. */
    isUnsure?: true;
  };
  /** Made in Teamwork for an entry that then failed: the next try goes there. */
  task?: { id: number; projectId: number } | undefined;
  /** The same for a service that takes an entry once by its name: the next try has this one. */
  triedAs?: string;
  /**
   * What the time since then is called by a service that takes an entry once by its name. It came with the card from another
   * board, where the card's id was another one.
   */
  named?: { entryId: string; since: string };
  /** When a comment was last posted on its ticket from here, and the draft that somebody was told of, or has read. */
  comment?: { postedAt?: string; readAs?: string };
  /** What somebody was told of, or has given up, and how long it was by then. */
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

/** The entry that was made since then, if there is one. An older one is about other hours. */
export function entrySince({ logged }: CardTimes, since: string): CardTimes["logged"] {
  return logged && Date.parse(logged.at) >= Date.parse(since) ? logged : undefined;
}

/** When the time begins that an entry does not hold any more. */
export function timeAfter({ at }: Pick<TimeLogged, "at">): string {
  return new Date(Date.parse(at) + 1).toISOString();
}

/** When a comment was last posted from the card; null for never. Earlier versions have noted it with the session. */
export function commentedAt(
  { comment }: CardTimes,
  session: Pick<SessionRecord, "ticketCommentPosted"> | null,
): string | null {
  return comment?.postedAt ?? session?.ticketCommentPosted?.at ?? null;
}

/** Somebody has dealt with time that was told: from the card's next session on it counts no more. */
export async function dropOpenTime(slug: string, cardId: string): Promise<void> {
  if (!(await readCardTimes(slug, cardId)).since) return;
  await changeCardTimes(slug, cardId, ({ since: _, ...times }) => times);
}

/** The cards whose time was being logged or told when the last server was ended. */
export async function unsettledCards(slug: string): Promise<string[]> {
  const { value } = await readStateFile<TimesOfCards>(getCardTimesPath(slug));
  return Object.entries(value ?? {}).flatMap(([cardId, { isUnsettled }]) => (isUnsettled ? cardId : []));
}

/** For a card that is gone: another one may get its id. */
export async function forgetCardTimes(slug: string, cardId: string): Promise<void> {
  // Most cards have none, and a change takes the file's lock.
  if (Object.keys(await readCardTimes(slug, cardId)).length === 0) return;
  await updateProjectFile<TimesOfCards>(slug, getCardTimesPath(slug), (cards) => {
    if (!cards || !Object.hasOwn(cards, cardId)) return UNCHANGED;
    const { [cardId]: _, ...others } = cards;
    return others;
  });
}
