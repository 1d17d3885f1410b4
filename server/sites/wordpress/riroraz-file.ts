import { dirname, resolve } from "node:path";
import { isObject } from "../../../common/json.js";
import type { WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { withHome } from "../../lib/typed-folder.js";
import { changeForeignJson } from "../../store/foreign-json.js";
import { ensureDir, readStateFile } from "../../store/json-file.js";
import { buildRirorazConfig, type RirorazConfig, type RirorazProfile } from "./riroraz.js";

/**
 * Returns the path of riroraz's own file, which lists the sites that it can reach. Agents use that tool for WordPress.
 */
export function rirorazConfigPath(): string {
  return resolve(withHome(process.env.RIRORAZ_CONFIG || "~/.config/riroraz/sites.json"));
}

export async function readRirorazConfig(): Promise<RirorazConfig> {
  return configOf((await readStateFile<object>(rirorazConfigPath())).value);
}

/** Writes these sites into riroraz's file. Returns how many sites the file then has. */
export async function changeRirorazConfig(entries: readonly WordpressSiteEntry[]): Promise<number> {
  const path = rirorazConfigPath();
  await ensureDir(dirname(path));
  let written = 0;
  await changeForeignJson(
    path,
    (current) => {
      const next = buildRirorazConfig(entries, configOf(current));
      written = Object.keys(next.sites).length;
      return `${JSON.stringify(next, null, 2)}\n`;
    },
    { mode: 0o600 },
  );
  return written;
}

function configOf(value: object | null): RirorazConfig {
  const sites = isObject(value) && isObject(value.sites) ? value.sites : {};
  const profiles = Object.entries(sites).filter((entry): entry is [string, RirorazProfile] =>
    isObject(entry[1]),
  );
  return { sites: Object.fromEntries(profiles) };
}
