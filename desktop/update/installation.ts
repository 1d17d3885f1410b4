import { existsSync, readFileSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { readdir, readlink, realpath, rm } from "node:fs/promises";
import { basename, dirname, join, sep } from "node:path";
import { isObject, parseJson } from "../../common/json.js";
import { runProcess } from "../../server/lib/process/run-process.js";
import { CURRENT_LINK } from "../../server/lib/program.js";

const PREFIX = "plenara-";

/** Where an installed build lies: each version in a folder of its own, and a link that leads to the newest. */
export interface Installation {
  /** The folder of all versions. */
  home: string;
  /** The real folder of the version that runs. */
  running: string;
}

export async function installationOf(programRoot: string): Promise<Installation> {
  const running = await realpath(programRoot);
  return { home: dirname(running), running };
}

const isBuild = (folder: string) => existsSync(join(folder, "dist", "cli.js"));

export const folderOf = ({ home }: Installation, version: string) => join(home, PREFIX + version);

/** Lets the link lead to another version, by one rename: whoever starts the program meanwhile finds one or the other. */
export function switchTo({ home }: Pick<Installation, "home">, folder: string): void {
  if (!isBuild(folder)) throw new Error(`${folder} is gone`);
  const link = join(home, CURRENT_LINK);
  const next = join(home, `.${CURRENT_LINK}-${process.pid}`);
  rmSync(next, { force: true });
  if (process.platform === "win32") {
    symlinkSync(folder, next, "junction");
    rmSync(link, { force: true });
  } else symlinkSync(basename(folder), next);
  renameSync(next, link);
}

/** What the link leads to. Null where that can't be told. */
export function nextVersion({ home }: Pick<Installation, "home">): string | null {
  try {
    const manifest = parseJson(readFileSync(join(home, CURRENT_LINK, "package.json"), "utf8"));
    return isObject(manifest) && typeof manifest.version === "string" ? manifest.version : null;
  } catch {
    return null;
  }
}

export function starterOf({ home }: Pick<Installation, "home">): string {
  const name = process.platform === "win32" ? "plenara-desktop.cmd" : "plenara-desktop";
  return join(home, CURRENT_LINK, "bin", name);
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
  const current = await realpath(join(home, CURRENT_LINK)).catch(() => null);
  return folder === running || folder === current || isInUse(folder);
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
