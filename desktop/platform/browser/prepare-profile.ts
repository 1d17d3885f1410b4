import { readFile, readlink, rm } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isObject, parseJson } from "../../../common/json.js";
import { replaceFile } from "../../../server/lib/atomic-write.js";
import { errorCode } from "../../../server/lib/file-error.js";
import { ensureDir } from "../../../server/store/json-file.js";

const PREFERENCES = {
  // Else the browser offers to keep the tokens that people type into the settings.
  credentials_enable_service: false,
  profile: {
    password_manager_enabled: false,
    // Else it asks at the second export, and after an Escape no file is saved any more.
    default_content_setting_values: { automatic_downloads: 1 },
  },
  // What it tells of a saved file would lie over the page, since the window has no bar for it.
  download_bubble: { partial_view_enabled: false },
};

/** Makes the browser's folder ready. Only for who holds the instance lock: nobody else's browser runs in it then. */
export async function prepareProfile(profileDir: string, host = hostname()): Promise<void> {
  await setPreferences(join(profileDir, "Default"));
  // After a crash and a new host name the browser would wait for a computer that was this one.
  const lock = join(profileDir, "SingletonLock");
  const holder = await readlink(lock).catch(() => null);
  if (holder !== null && holder.replace(/-\d+$/, "") !== host) await rm(lock, { force: true });
}

/** A file that can't be read is left alone: the browser makes a new one of it. */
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
