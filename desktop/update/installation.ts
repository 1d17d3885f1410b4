import {
  appendFileSync,
  existsSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { readdir, readlink, rm } from "node:fs/promises";
import { basename, dirname, join, sep } from "node:path";
import { isObject, parseJson } from "../../common/json.js";
import { runProcess } from "../../server/lib/process/run-process.js";
import { CURRENT_LINK } from "../../server/lib/program.js";

const PREFIX = "plenara-";
/**
 * The link to the previous version, which exists until the new version has shown a window. Meanwhile the desktop's
 * start scripts run the previous version, which starts the new one and watches it.
 */
const BEFORE_LINK = "before";
/** Lists the versions that failed to start, one per line. */
const FAILED_FILE = "failed-versions";
/**
 * A file in a version's folder. If it is missing, the version's start script assumes that the user has just unpacked
 * the folder, and makes this version the current one.
 */
export const STARTED_FILE = ".started";

/**
 * Where an installed build is. Each version has its own folder, and a link leads to the newest. The format of the files
 * next to these folders must not change, because other versions and the start scripts read them too.
 */
export interface Installation {
  /** The folder of all versions. */
  home: string;
  /** The real folder of the running version. */
  running: string;
}

export function installationOf(programRoot: string): Installation {
  const running = realpathSync(programRoot);
  return { home: dirname(running), running };
}

const isBuild = (folder: string) => existsSync(join(folder, "dist", "cli.js"));

export const folderOf = ({ home }: Installation, version: string) => join(home, PREFIX + version);

/** Makes the next start run this version, watched by the running one. */
export function putOnTrial(installation: Installation, folder: string): void {
  const { home, running } = installation;
  // Mark the running version as started. If it was never started with its own start script, that script would otherwise
  // make it the current one again.
  writeFileSync(join(running, STARTED_FILE), "");
  // Set this link first. If the program is started before the other link is set, both links lead to the running
  // version, so there is nothing to watch.
  setLink(home, BEFORE_LINK, running);
  try {
    setLink(home, CURRENT_LINK, folder);
  } catch (error) {
    removeLink(home, BEFORE_LINK);
    throw error;
  }
}

/** Returns the folder of the version that the running one must watch. Null if there is none. */
export function versionOnTrial({ home, running }: Installation): string | null {
  if (leadsTo(home, BEFORE_LINK) !== running) return null;
  const current = leadsTo(home, CURRENT_LINK);
  if (current && current !== running) return current;
  removeLink(home, BEFORE_LINK);
  return null;
}

/** Checks whether a window of the new version has loaded. */
export function hasStarted({ home }: Installation, folder: string): boolean {
  return leadsTo(home, CURRENT_LINK) === folder && !leadsTo(home, BEFORE_LINK);
}

/** Ends the trial of the running version, because it has shown that it starts. */
export function endTrial({ home, running }: Installation): void {
  if (leadsTo(home, CURRENT_LINK) === running) removeLink(home, BEFORE_LINK);
}

/** Makes the running version the current one again. */
export function restoreRunningVersion({ home, running }: Installation): void {
  setLink(home, CURRENT_LINK, running);
  removeLink(home, BEFORE_LINK);
}

/**
 * Makes a link lead to a version. Except on Windows, this is a single rename, so that a start in between finds either
 * the old version or the new one.
 */
function setLink(home: string, name: string, folder: string): void {
  if (!isBuild(folder)) throw new Error(`${folder} is gone`);
  const next = join(home, `.${name}-${process.pid}`);
  rmSync(next, { force: true });
  if (process.platform === "win32") {
    symlinkSync(folder, next, "junction");
    removeLink(home, name);
  } else symlinkSync(basename(folder), next);
  renameSync(next, join(home, name));
}

const removeLink = (home: string, name: string) => rmSync(join(home, name), { force: true });

function leadsTo(home: string, name: string): string | null {
  try {
    return realpathSync(join(home, name));
  } catch {
    return null;
  }
}

/** Checks whether a version has failed to start here. */
export function isFailed({ home }: Pick<Installation, "home">, version: string): boolean {
  const path = join(home, FAILED_FILE);
  return existsSync(path) && readFileSync(path, "utf8").split(/\s+/).includes(version);
}

export function noteFailed({ home }: Pick<Installation, "home">, version: string): void {
  appendFileSync(join(home, FAILED_FILE), `${version}\n`);
}

/** Returns the version that the next start would run. Null if it can't be read. */
export const nextVersion = ({ home }: Pick<Installation, "home">) => versionIn(join(home, CURRENT_LINK));

export function versionIn(folder: string): string | null {
  try {
    const manifest = parseJson(readFileSync(join(folder, "package.json"), "utf8"));
    return isObject(manifest) && typeof manifest.version === "string" ? manifest.version : null;
  } catch {
    return null;
  }
}

/** Returns the path of the Node.js that comes with a version. */
export const nodeOf = (folder: string) =>
  join(folder, "node", "bin", process.platform === "win32" ? "node.exe" : "node");

export function starterOf({ home }: Pick<Installation, "home">): string {
  const name = process.platform === "win32" ? "plenara-desktop.cmd" : "plenara-desktop";
  // Use the previous version's start script while the new version is on trial, because we don't know yet whether its
  // own works.
  const link = leadsTo(home, BEFORE_LINK) ? BEFORE_LINK : CURRENT_LINK;
  return join(home, link, "bin", name);
}

/**
 * Removes versions that nothing needs any more. Agents' tool servers keep running in the version that started them, so
 * that version stays until they end.
 */
export async function removeOldVersions(installation: Installation, next: string): Promise<void> {
  const { home } = installation;
  const names = await readdir(home);
  for (const name of names.filter((name) => name.startsWith(PREFIX))) {
    const folder = join(home, name);
    if (!isBuild(folder) || folder === next || (await isNeeded(installation, folder))) continue;
    await rm(folder, { recursive: true, force: true });
  }
}

/** Checks whether a version is still needed, because a program runs in it or the next start would use it. */
export async function isNeeded({ home, running }: Installation, folder: string): Promise<boolean> {
  if (!isBuild(folder)) return false;
  const needed = [running, leadsTo(home, CURRENT_LINK), leadsTo(home, BEFORE_LINK)];
  return needed.includes(folder) || isInUse(folder);
}

async function isInUse(folder: string): Promise<boolean> {
  if (process.platform === "linux") {
    const ids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
    const programs = await Promise.all(ids.map((id) => readlink(`/proc/${id}/exe`).catch(() => "")));
    return programs.some((program) => program.startsWith(folder + sep));
  }
  // Don't check this on Windows, where a running program can't be removed anyway.
  if (process.platform === "win32") return false;
  const { code, stdout } = await runProcess("lsof", ["-t", "--", join(folder, "node", "bin", "node")]);
  return code !== 0 && code !== 1 ? true : stdout.trim() !== "";
}
