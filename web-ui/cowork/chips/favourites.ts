import { readStoredJson, writeStored } from "../../shell/stored.js";

const KEY = "vintrel:cowork:favourites";
export const MAX_FAVOURITE_CHIPS = 6;

const DEFAULT_FAVOURITE_CHIPS = [
  "content",
  "research",
  "gsc-review",
  "seo-audit",
  "marketing-plan",
  "proposal-wizard",
];

export function favouriteChipIds(ids: unknown = readStoredJson(KEY)): string[] {
  if (!Array.isArray(ids)) return [...DEFAULT_FAVOURITE_CHIPS];
  return ids.filter((id): id is string => typeof id === "string").slice(0, MAX_FAVOURITE_CHIPS);
}

export function saveFavouriteChips(ids: readonly string[]): void {
  writeStored(KEY, JSON.stringify(ids.slice(0, MAX_FAVOURITE_CHIPS)));
}

/** Pins a chip, or unpins it if it is pinned. Returns null if the user can't pin any more chips. */
export function toggleFavourite(ids: readonly string[], id: string): string[] | null {
  if (ids.includes(id)) return ids.filter((other) => other !== id);
  return ids.length < MAX_FAVOURITE_CHIPS ? [...ids, id] : null;
}
