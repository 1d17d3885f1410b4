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
 * Leads to the version before, as long as a new one has not shown that it starts. The desktop's starters run what it
 * leads to: a build can't judge itself.
 */
const BEFORE_LINK = "before";
/** A number in each line. */
const FAILED_FILE = "failed-versions";
/** In a version's folder. Without it, its starter takes the folder for one that a person has just put there. */
export const STARTED_FILE = ".started";

/**
 * Where an installed build lies: each version in a folder of its own, and a link that leads to the newest. What else is
 * beside them is read by other versions of this program, and by starters, so it keeps its form.
 */
export interface Installation {
  /** The folder of all versions. */
  home: string;
  /** The real folder of the version that runs. */
  running: string;
}

export function installationOf(programRoot: string): Installation {
  const running = realpathSync(programRoot);
  return { home: dirname(running), running };
}

const isBuild = (folder: string) => existsSync(join(folder, "dist", "cli.js"));

export const folderOf = ({ home }: Installation, version: string) => join(home, PREFIX + version);

/** The next start runs that version, watched by this one. */
export function putOnTrial(installation: Installation, folder: string): void {
  const { home, running } = installation;
  // It may have been started without its starter, which would now make it the current one again.
  writeFileSync(join(running, STARTED_FILE), "");
  // First: whoever starts the program meanwhile finds this version there, which then has nothing to watch.
  setLink(home, BEFORE_LINK, running);
  try {
    setLink(home, CURRENT_LINK, folder);
  } catch (error) {
    removeLink(home, BEFORE_LINK);
    throw error;
  }
}

/** The folder of the version that the one that runs has to watch. */
export function versionOnTrial({ home, running }: Installation): string | null {
  if (leadsTo(home, BEFORE_LINK) !== running) return null;
  const current = leadsTo(home, CURRENT_LINK);
  if (current && current !== running) return current;
  removeLink(home, BEFORE_LINK);
  return null;
}

/** A window of the new version was seen. */
export function hasStarted({ home }: Installation, folder: string): boolean {
  return leadsTo(home, CURRENT_LINK) === folder && !leadsTo(home, BEFORE_LINK);
}

/** The version that runs has shown that it starts. */
export function endTrial({ home, running }: Installation): void {
  if (leadsTo(home, CURRENT_LINK) === running) removeLink(home, BEFORE_LINK);
}

/** The version that runs is the current one again. */
export function takeBack({ home, running }: Installation): void {
  setLink(home, CURRENT_LINK, running);
  removeLink(home, BEFORE_LINK);
}

/** Lets a link lead to a version, by one rename: whoever starts the program meanwhile finds one or the other. */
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

/** Versions that did not start here. */
export function isFailed({ home }: Pick<Installation, "home">, version: string): boolean {
  const path = join(home, FAILED_FILE);
  return existsSync(path) && readFileSync(path, "utf8").split(/\s+/).includes(version);
}

export function noteFailed({ home }: Pick<Installation, "home">, version: string): void {
  appendFileSync(join(home, FAILED_FILE), `${version}\n`);
}

/** What the next start would run. Null where that can't be told. */
export const nextVersion = ({ home }: Pick<Installation, "home">) => versionIn(join(home, CURRENT_LINK));

export function versionIn(folder: string): string | null {
  try {
    const manifest = parseJson(readFileSync(join(folder, "package.json"), "utf8"));
    return isObject(manifest) && typeof manifest.version === "string" ? manifest.version : null;
  } catch {
    return null;
  }
}

/** The Node.js that comes with a version. */
export const nodeOf = (folder: string) =>
  join(folder, "node", "bin", process.platform === "win32" ? "node.exe" : "node");

export function starterOf({ home }: Pick<Installation, "home">): string {
  const name = process.platform === "win32" ? "plenara-desktop.cmd" : "plenara-desktop";
  // Nothing is known yet of a new build's own one.
  const link = leadsTo(home, BEFORE_LINK) ? BEFORE_LINK : CURRENT_LINK;
  return join(home, link, "bin", name);
}

/**
 * Removes what is older than the version that runs. The tool servers of agents live on in the version that started
 * them, so that one stays as long as they do.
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

/** Whether something runs in a version, or the next start would. */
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
  // There a program that runs can't be removed.
  if (process.platform === "win32") return false;
  const { code, stdout } = await runProcess("lsof", ["-t", "--", join(folder, "node", "bin", "node")]);
  return code !== 0 && code !== 1 ? true : stdout.trim() !== "";
}
