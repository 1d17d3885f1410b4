import { lstat, readdir } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import type { Card } from "../../common/records/board.js";
import { type ChipFolder, isChipRunDir, removeChipFile } from "../agents/agent/chip-run.js";
import { getDataDir } from "../store/paths.js";

type ChipCard = Pick<Card, "id" | "addDirs">;

const CHIP_RUN_MAX_AGE_MS = 86_400_000;
const SETTINGS_ENDING = /(?:\.mcp)?\.json$/;

const foldersOf = (cards: readonly ChipCard[]) =>
  new Set(cards.flatMap(({ addDirs = [] }) => addDirs.map((folder) => resolve(folder))));

/**
 * Removes the settings of a card's run, and its folders that no other card uses. If `allCards` is null, the folders
 * stay, so that the user can continue the run.
 */
export async function removeChipRunFiles(
  card: ChipCard,
  allCards: readonly ChipCard[] | null,
): Promise<void> {
  await removeChipFile("chip-settings", `${card.id}.json`);
  await removeChipFile("chip-settings", `${card.id}.mcp.json`);
  if (!allCards) return;
  const inUse = foldersOf(allCards.filter(({ id }) => id !== card.id));
  for (const folder of foldersOf([card])) {
    if (isChipRunDir(folder) && !inUse.has(folder)) await removeChipFile("chip-runs", basename(folder));
  }
}

/** Removes files of runs whose cards no longer exist, once they are a day old. */
export async function sweepStaleChipRuns(liveCards: readonly ChipCard[], now = new Date()): Promise<void> {
  const folders = foldersOf(liveCards);
  const ids = new Set(liveCards.map(({ id }) => id));
  await sweep("chip-runs", now, (name) => folders.has(resolve(getDataDir(), "chip-runs", name)));
  await sweep(
    "chip-settings",
    now,
    (name) => !SETTINGS_ENDING.test(name) || ids.has(name.replace(SETTINGS_ENDING, "")),
  );
}

async function sweep(kind: ChipFolder, now: Date, isNeeded: (name: string) => boolean): Promise<void> {
  const folder = join(getDataDir(), kind);
  const isFolder = await lstat(folder).then(
    (entry) => entry.isDirectory(),
    () => false,
  );
  if (!isFolder) return;
  for (const name of await readdir(folder)) {
    if (isNeeded(name)) continue;
    const entry = await lstat(join(folder, name)).catch(() => null);
    if (entry && now.getTime() - entry.mtimeMs > CHIP_RUN_MAX_AGE_MS) await removeChipFile(kind, name);
  }
}
