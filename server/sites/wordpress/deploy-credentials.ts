import { lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { ensureDir } from "../../store/json-file.js";
import { getDeployCredentialsDir } from "../../store/paths.js";

const KEPT_MS = 86_400_000;

/**
 * Writes the login for a site into a file for the card's agent, and returns its path. The prompt then names the file
 * and contains no password.
 */
export async function writeWpDeployCredentials(
  cardId: string,
  { host, port, username, password }: Pick<WordpressSiteEntry, "host" | "port" | "username" | "password">,
): Promise<string> {
  const folder = getDeployCredentialsDir();
  await ensureDir(folder);
  const path = join(folder, `${assertPlainName(cardId, "card id")}.json`);
  const text = `${JSON.stringify({ host, port, username, password }, null, 2)}\n`;
  await replaceFile(path, text, { mode: 0o600, exactMode: true });
  return path;
}

/**
 * Deletes the login files of all cards that aren't in `liveCards`. Keeps files from the last day, because their card
 * may still be in creation.
 */
export async function sweepDeployCredentials(
  liveCards: readonly { id: string }[],
  now = Date.now(),
): Promise<void> {
  const folder = getDeployCredentialsDir();
  const live = new Set(liveCards.map(({ id }) => `${id}.json`));
  for (const name of await readdir(folder).catch(() => [])) {
    if (live.has(name)) continue;
    const path = join(folder, name);
    const entry = await lstat(path).catch(() => null);
    if (entry && now - entry.mtimeMs > KEPT_MS) await rm(path, { force: true });
  }
}
