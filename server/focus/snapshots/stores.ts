import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isMissing } from "../../lib/file-error.js";

/** A session has a store for each folder that it has worked in: "snapshots", "snapshots-2" and so on. */
export const numberedStore = (first: string, number: number) => (number === 1 ? first : `${first}-${number}`);

/** Returns the existing stores of a session, sorted by number. */
export async function storesOf(first: string): Promise<string[]> {
  const [folder, name] = [dirname(first), basename(first)];
  const entries = await readdir(folder).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  const isStore = (entry: string) =>
    entry.startsWith(name) && /^(?:-[1-9]\d*)?$/.test(entry.slice(name.length));
  const stores = entries.filter(isStore).sort((a, b) => a.length - b.length || Number(a > b) - Number(a < b));
  return stores.map((store) => join(folder, store));
}
