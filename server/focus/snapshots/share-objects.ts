import { link, mkdir, readdir, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { errorCode, isMissing } from "../../lib/file-error.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { storesOf } from "./stores.js";

const PACKS = "objects/pack";
/** A pack is of use only with its index, so that comes last. */
const PACK_FILES = [".pack", ".rev", ".idx"];

/**
 * Gives a new store what the latest other one of the same folder has recorded, as second names of the same files: a
 * folder that has not changed takes no more room for another session. Each store stays whole without the other.
 * Nothing depends on it, as git stores again whatever it doesn't find.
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
    // Otherwise git would pack the same once more, into files of this store's own.
    const packs = (await readdir(join(dir, PACKS))).filter((name) => name.endsWith(".idx"));
    for (const name of packs) await writeFile(join(dir, PACKS, name.replace(/idx$/, "keep")), "");
  } catch {
    // Not every disk knows two names for a file. What was linked by then is whole.
  }
}

/** Each session's folder has its stores, and those of the others lie beside it. */
async function latestStore(
  dir: string,
  isSameFolder: (store: string) => Promise<boolean>,
): Promise<string | null> {
  const sessions = dirname(dirname(dir));
  const names = await readdir(sessions).catch(() => []);
  const first = basename(dir).replace(/-\d+$/, "");
  const stores = await mapSideBySide(names, FILES_AT_ONCE, (name) =>
    storesOf(join(sessions, name, first)).catch(() => []),
  );
  const others = stores.flat().filter((store) => store !== dir);
  const found = await mapSideBySide(others, FILES_AT_ONCE, async (store) => {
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
  await mapSideBySide(wanted, FILES_AT_ONCE, async (name) => {
    try {
      // A power cut may have emptied it, and git would take it for stored.
      if ((await stat(join(from, folder, name))).size === 0) return;
      await link(join(from, folder, name), join(to, folder, name));
    } catch (error) {
      // The other store may be packing.
      if (!isMissing(error) && errorCode(error) !== "EEXIST") throw error;
    }
  });
}
