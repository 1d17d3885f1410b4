import { logFailure } from "../../lib/log.js";
import { readStateFile, UNCHANGED, updateJsonFile } from "../json-file.js";
import { getOpenStartsPath } from "../paths.js";

/**
 * A card whose agent is being started. The card is moved first, and creating its folder can take minutes. If the server
 * ends in the meantime, only this record says that the user wanted an agent for the card.
 */
export interface OpenStart {
  slug: string;
  cardId: string;
  /** The card's column before the start. */
  columnId: string;
  kind: "start" | "afresh";
}

type OpenStarts = Record<string, OpenStart>;

const keyOf = ({ slug, cardId }: Pick<OpenStart, "slug" | "cardId">) => `${slug} ${cardId}`;

export async function openStarts(): Promise<OpenStart[]> {
  return Object.values((await readStateFile<OpenStarts>(getOpenStartsPath())).value ?? {});
}

/**
 * Notes that agents are being started. Keeps what an earlier server has noted for the same card. Never throws, because
 * an agent can start without this.
 */
export function noteStarts(starts: readonly OpenStart[]): Promise<void> {
  return change((known) => ({
    ...Object.fromEntries(starts.map((start) => [keyOf(start), start])),
    ...known,
  }));
}

/** Removes the note once a start has ended. Never throws, because the agent may already be working. */
export function forgetStart(start: Pick<OpenStart, "slug" | "cardId">): Promise<void> {
  return change((known) => {
    if (!known || !Object.hasOwn(known, keyOf(start))) return UNCHANGED;
    const { [keyOf(start)]: _, ...left } = known;
    return left;
  });
}

async function change(edit: (known: OpenStarts | null) => OpenStarts | typeof UNCHANGED): Promise<void> {
  await updateJsonFile<OpenStarts>(getOpenStartsPath(), edit).catch((error: unknown) => {
    logFailure("session", "the next server may not know which cards are being started", error);
  });
}
