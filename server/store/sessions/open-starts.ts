import { logFailure } from "../../lib/log.js";
import { readStateFile, UNCHANGED, updateJsonFile } from "../json-file.js";
import { getOpenStartsPath } from "../paths.js";

/**
 * A start whose agent is still to come. Its card is taken first, and making a folder can take minutes: should the server end
 * meanwhile, nothing else would tell that somebody wanted an agent there.
 */
export interface OpenStart {
  slug: string;
  cardId: string;
  /** Where the card stood before. */
  columnId: string;
  kind: "start" | "afresh";
}

type OpenStarts = Record<string, OpenStart>;

const keyOf = ({ slug, cardId }: Pick<OpenStart, "slug" | "cardId">) => `${slug} ${cardId}`;

export async function openStarts(): Promise<OpenStart[]> {
  return Object.values((await readStateFile<OpenStarts>(getOpenStartsPath())).value ?? {});
}

/** One that an earlier server has left keeps what it says. Never fails: the start itself can do without. */
export function noteStarts(starts: readonly OpenStart[]): Promise<void> {
  return change((known) => ({
    ...Object.fromEntries(starts.map((start) => [keyOf(start), start])),
    ...known,
  }));
}

/** Never fails: by then the agent is at work. */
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
