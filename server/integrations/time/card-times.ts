import { ownValue } from "../../../common/json.js";
import type { TimeLogged } from "../../../common/records/session.js";
import { readStateFile, UNCHANGED } from "../../store/json-file.js";
import { getCardTimesPath } from "../../store/paths.js";
import { updateProjectFile } from "../../store/projects/project-file.js";
import type { LostEntry } from "./lost-entry.js";

/** What became of a card's hours. It lives as long as the card, which no record of a session does. */
export interface CardTimes {
  /** How far the card's clock had run when its time was last logged, or taken over by Focus. */
  throughMs?: number | undefined;
  /** The last entry. "isUnsure": the service gave no answer, so somebody has to look whether it is there. */
  logged?: TimeLogged & { isUnsure?: true };
  /** An entry after which no answer came, and what is true once it is found. Before another one is sent, somebody looks. */
  lost?: { entry: LostEntry; found: Pick<CardTimes, "throughMs" | "logged"> };
  /** The same for a service that takes an entry once by its name: the next try has this one. */
  triedAs?: string;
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
