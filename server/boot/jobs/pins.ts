import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isObject, type JsonObject } from "../../../common/json.js";
import { withoutEnding } from "../../../common/repo-identity.js";
import { errorMessage } from "../../lib/log.js";
import { readJsonFile, UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import { getConfigPath, getDataDir } from "../../store/paths.js";
import { announce } from "../announce.js";

/*
 * If the default of a setting has changed, stores the old value for users who relied on it. Every hook of an agent may
 * run this, so it only reads one or two small files.
 */

const PAGES_PROJECT = "kelvaro-designs";

export async function pinPagesProject(): Promise<void> {
  const lacksIt = ({ showcase }: JsonObject) => isObject(showcase) && isBlank(showcase.pagesProject);
  if (!lacksIt(await readConfig())) return;
  try {
    await changeConfig((config) => {
      if (!lacksIt(config) || !isObject(config.showcase)) return false;
      config.showcase.pagesProject = PAGES_PROJECT;
      return true;
    });
    announce(
      `pinned showcase.pagesProject to "${PAGES_PROJECT}" — they were relying on old defaults that have changed`,
    );
  } catch (error) {
    announce(
      `could not pin showcase.pagesProject (${errorMessage(error)}). ` +
        `Set it explicitly to "${PAGES_PROJECT}" if your gallery moves.`,
    );
  }
}

export async function pinDnaRepo(): Promise<void> {
  const config = await readConfig();
  if (Object.keys(config).length === 0 || !isBlank(config.dnaRepo)) return;
  const repo = ownerAndName(await originOf(join(getDataDir(), "dna-git")));
  if (!repo) return;
  try {
    await changeConfig((config) => {
      if (!isBlank(config.dnaRepo)) return false;
      config.dnaRepo = repo;
      return true;
    });
    announce(
      `pinned dnaRepo to "${repo}" — recovered from the existing DNA clone, which the repo used to be hardcoded to`,
    );
  } catch (error) {
    announce(
      `could not pin dnaRepo (${errorMessage(error)}). ` +
        'Set it to your shared DNA repo as "owner/name" if design sync stops.',
    );
  }
}

/** Returns an empty object if the settings file is missing or damaged, because other code reports that. */
async function readConfig(): Promise<JsonObject> {
  const config = await readJsonFile<unknown>(getConfigPath());
  return isObject(config) ? config : {};
}

async function changeConfig(change: (config: JsonObject) => boolean): Promise<void> {
  await updateJsonFile<JsonObject>(getConfigPath(), (config) =>
    config && change(config) ? config : UNCHANGED,
  );
}

function isBlank(value: unknown): boolean {
  return typeof value !== "string" || value.trim() === "";
}

/**
 * Returns the address of a repository's `origin`. Reads git's settings file itself, because starting git would take
 * longer than everything else in a hook.
 */
async function originOf(repo: string): Promise<string> {
  const settings = await readFile(join(repo, ".git", "config"), "utf8").catch(() => "");
  const [, ofOrigin = ""] = settings.split(/^[ \t]*\[remote "origin"\]/m);
  const [own = ""] = ofOrigin.split(/^[ \t]*\[/m);
  return /^[ \t]*url[ \t]*=[ \t]*(.+)$/m.exec(own)?.[1] ?? "";
}

/** Returns "owner/name" for a repository's address. Null for any other form. */
export function ownerAndName(address: string): string | null {
  const url = withoutEnding(address);
  const path = /^[^@/\s]+@[^/:]+:(.*)$/.exec(url)?.[1] ?? (URL.canParse(url) ? new URL(url).pathname : "");
  const parts = path.split("/").filter(Boolean);
  return parts.length === 2 ? parts.join("/") : null;
}
