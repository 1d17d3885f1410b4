import { link, mkdir, readdir, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { errorCode, isMissing } from "../../lib/file-error.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { storesOf } from "./stores.js";

const PACKS = "objects/pack";
/** Git ignores a pack without its index, so link the index last. */
const PACK_FILES = [".pack", ".rev", ".idx"];

/**
 * Fills a new store with hard links to the objects of the latest other store of the same folder, so that an unchanged
 * folder takes no more disk space. Each store stays complete without the other. Ignores errors, because git stores
 * again whatever it doesn't find.
 */
export async function shareObjects(
  dir: string,
  isSameFolder: (store: string) => Promise<boolean>,
): Promise<void> {
  const other = await latestStore(dir, isSameFolder);
  if (!other) return;
  try {
    const folders = (await readdir(join(other, "objects"))).filter((name) => /^[0-9a-f]{2}$/.test(name));
    for (const folder of folders) await linkAll(other, dir, join("objects", folder), /^[0-9a-f]+$/);
    for (const ending of PACK_FILES)
      await linkAll(other, dir, PACKS, new RegExp(`^pack-[0-9a-f]+\\${ending}$`));
    // Mark the packs to keep them. Otherwise git would pack the same objects again into new files.
    const packs = (await readdir(join(dir, PACKS))).filter((name) => name.endsWith(".idx"));
    for (const name of packs) await writeFile(join(dir, PACKS, name.replace(/idx$/, "keep")), "");
  } catch {
    // Ignore the error, because not every disk supports hard links. Objects that were already linked are complete.
  }
}

/**
 * Finds the latest other store of the same folder. Null if there is none. Each session has its own folder with stores,
 * and these folders are next to each other.
 */
async function latestStore(
  dir: string,
  isSameFolder: (store: string) => Promise<boolean>,
): Promise<string | null> {
  const sessions = dirname(dirname(dir));
  const names = await readdir(sessions).catch(() => []);
  const first = basename(dir).replace(/-\d+$/, "");
  const stores = await mapInParallel(names, FILES_AT_ONCE, (name) =>
    storesOf(join(sessions, name, first)).catch(() => []),
  );
  const others = stores.flat().filter((store) => store !== dir);
  const found = await mapInParallel(others, FILES_AT_ONCE, async (store) => {
    const index = await stat(join(store, "index")).catch(() => null);
    return index && (await isSameFolder(store).catch(() => false)) ? { store, at: index.mtimeMs } : null;
  });
  const sorted = found.filter((one) => one !== null).sort((a, b) => b.at - a.at);
  return sorted[0]?.store ?? null;
}

async function linkAll(from: string, to: string, folder: string, names: RegExp): Promise<void> {
  const wanted = (await readdir(join(from, folder)).catch(() => [])).filter((name) => names.test(name));
  if (wanted.length === 0) return;
  await mkdir(join(to, folder), { recursive: true });
  await mapInParallel(wanted, FILES_AT_ONCE, async (name) => {
    try {
      // Skip files that a power cut has emptied, because git would treat their objects as stored.
      if ((await stat(join(from, folder, name))).size === 0) return;
      await link(join(from, folder, name), join(to, folder, name));
    } catch (error) {
      // Skip files that are missing or already linked. The other store may be packing its objects.
      if (!isMissing(error) && errorCode(error) !== "EEXIST") throw error;
    }
  });
}
