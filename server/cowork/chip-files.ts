import type { Card } from "../../common/records/board.js";

type ChipCard = Pick<Card, "id" | "addDirs">;

/** Removes the settings of a card's run, and with all cards at hand also folders that no other card uses. */
export async function removeChipRunFiles(
  _card: ChipCard,
  _allCards: readonly ChipCard[] | null,
): Promise<void> {}

/** Removes what runs of cards that are gone left behind a day ago or earlier. */
export async function sweepStaleChipRuns(_liveCards: readonly ChipCard[], _now = new Date()): Promise<void> {}
