import { readFile, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { isObject } from "../../../../common/json.js";
import { isMissing } from "../../../lib/file-error.js";
import { ensureDir, readJsonFile } from "../../../store/json-file.js";
import { hashFile, listFiles } from "./bundle.js";

/** Describes the installed harness. The next start compares it with the harness in this build. */
export interface HarnessStamp {
  appVersion: string;
  harnessCommit: string;
  harnessHash: string;
  installedAt: string;
}

const STAMP = ".plenara-installed.json";
const MANIFEST = ".plenara-manifest.json";
const LAST_ERROR = "last-error.txt";
/** The design engine's checkout. New installations keep it. */
export const DNA_CHECKOUT = "vendor/dna";

/**
 * Returns the folder from which the team's instructions, hooks and skills are installed. It is the same for all data
 * directories.
 */
export function harnessHome(): string {
  return join(homedir(), ".plenara", "harness");
}

export async function readInstalledStamp(home = harnessHome()): Promise<Partial<HarnessStamp> | null> {
  const stamp = await readJsonFile<Partial<HarnessStamp>>(join(home, STAMP));
  return isObject(stamp) ? stamp : null;
}

export async function writeInstalledStamp(home: string, stamp: HarnessStamp): Promise<void> {
  await writeFile(join(home, STAMP), `${JSON.stringify(stamp, null, 2)}\n`);
}

export async function readHarnessError(home = harnessHome()): Promise<string | null> {
  const text = await readFile(join(home, LAST_ERROR), "utf8").catch(() => "");
  return text.trim() || null;
}

/** Stores why the last setup failed. Null removes that error. */
export async function writeHarnessError(home: string, error: string | null): Promise<void> {
  if (error === null) return rm(join(home, LAST_ERROR), { force: true });
  await ensureDir(home);
  await writeFile(join(home, LAST_ERROR), error);
}

export function needsHarnessSetup(
  stamp: Partial<HarnessStamp> | null,
  { appVersion, harnessCommit, harnessHash }: Omit<HarnessStamp, "installedAt">,
): boolean {
  if (!stamp) return true;
  if (!harnessCommit && harnessHash) return stamp.harnessHash !== harnessHash;
  if (stamp.appVersion !== appVersion) return true;
  return harnessCommit !== "" && stamp.harnessCommit !== harnessCommit;
}

/** Stores a hash of each installed file, to recognise later changes by the user. */
export async function writeManifest(home: string): Promise<void> {
  const manifest: Record<string, string> = {};
  for (const path of await listFiles(home)) manifest[path] = await hashFile(join(home, path));
  await writeFile(join(home, MANIFEST), JSON.stringify(manifest));
}

/**
 * Returns the files that a user has changed or added since the last installation. The next installation would remove
 * them.
 */
export async function localHarnessEdits(home: string, bundle: string): Promise<string[]> {
  const stored = await readJsonFile(join(home, MANIFEST));
  const manifest = isObject(stored) ? new Map(Object.entries(stored)) : null;
  const ours = [STAMP, MANIFEST, LAST_ERROR, DNA_CHECKOUT];
  const files = await listFiles(home, (path) => ours.includes(path)).catch((error) => {
    // If the folder is missing, it contains no edits. After any other error, it may contain some.
    if (isMissing(error)) return [];
    throw error;
  });
  const edited: string[] = [];
  for (const path of files) {
    const hash = await hashFile(join(home, path));
    if (manifest?.get(path) === hash) continue;
    const shipped = await hashFile(join(bundle, path)).catch(() => null);
    if (shipped !== hash) edited.push(path);
  }
  return edited;
}
