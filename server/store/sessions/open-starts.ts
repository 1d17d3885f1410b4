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

/** One that an earlier server has left keeps what it says. */
export async function noteStarts(starts: readonly OpenStart[]): Promise<void> {
  await updateJsonFile<OpenStarts>(getOpenStartsPath(), (known) => ({
    ...Object.fromEntries(starts.map((start) => [keyOf(start), start])),
    ...known,
  }));
}

export async function forgetStart(start: Pick<OpenStart, "slug" | "cardId">): Promise<void> {
  await updateJsonFile<OpenStarts>(getOpenStartsPath(), (known) => {
    if (!known || !Object.hasOwn(known, keyOf(start))) return UNCHANGED;
    const { [keyOf(start)]: _, ...left } = known;
    return left;
  });
}
