import { readFile, readlink, rm } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isObject, parseJson } from "../../../common/json.js";
import { replaceFile } from "../../../server/lib/atomic-write.js";
import { errorCode } from "../../../server/lib/file-error.js";
import { ensureDir } from "../../../server/store/json-file.js";

const PREFERENCES = {
  // Otherwise the browser offers to save the tokens that users type into the settings.
  credentials_enable_service: false,
  profile: {
    password_manager_enabled: false,
    // Otherwise the browser asks the user when a page saves a second file. If the user then presses Escape, it saves no
    // more files.
    default_content_setting_values: { automatic_downloads: 1 },
  },
  // Otherwise the browser's message about a saved file would cover the page, because our windows have no toolbar for
  // it.
  download_bubble: { partial_view_enabled: false },
};

/** Prepares the browser's folder. The caller must hold the instance lock, so that no other browser uses the folder. */
export async function prepareProfile(profileDir: string, host = hostname()): Promise<void> {
  await setPreferences(join(profileDir, "Default"));
  // A crashed browser leaves a lock with the name of this computer. If the name has changed since, the next browser
  // would believe that another computer is using the folder.
  const lock = join(profileDir, "SingletonLock");
  const holder = await readlink(lock).catch(() => null);
  if (holder !== null && holder.replace(/-\d+$/, "") !== host) await rm(lock, { force: true });
}

/** Sets our preferences in a profile. Leaves an unreadable file alone, because the browser replaces it. */
async function setPreferences(folder: string): Promise<void> {
  await ensureDir(folder);
  const path = join(folder, "Preferences");
  const text = await readFile(path, "utf8").catch((error: unknown) =>
    errorCode(error) === "ENOENT" ? "{}" : "",
  );
  const preferences = parseJson(text);
  if (!isObject(preferences)) return;
  const wanted = withValues(preferences, PREFERENCES);
  if (!isDeepStrictEqual(wanted, preferences)) {
    await replaceFile(path, JSON.stringify(wanted), { flush: false });
  }
}

function withValues(
  known: Record<string, unknown>,
  values: Record<string, unknown>,
): Record<string, unknown> {
  const changed = Object.entries(values).map(([key, value]) => {
    const before = known[key];
    return [key, isObject(value) ? withValues(isObject(before) ? before : {}, value) : value];
  });
  return { ...known, ...Object.fromEntries(changed) };
}
