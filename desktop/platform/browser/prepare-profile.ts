import { existsSync } from "node:fs";
import { readlink, rm } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { replaceFile } from "../../../server/lib/atomic-write.js";
import { ensureDir } from "../../../server/store/json-file.js";

/** Else the browser offers to keep the tokens that people type into the settings. */
const PREFERENCES = { credentials_enable_service: false, profile: { password_manager_enabled: false } };

/** Makes the browser's folder ready. Only for who holds the instance lock: nobody else's browser runs in it then. */
export async function prepareProfile(profileDir: string, host = hostname()): Promise<void> {
  const preferences = join(profileDir, "Default", "Preferences");
  if (!existsSync(preferences)) {
    await ensureDir(join(profileDir, "Default"));
    await replaceFile(preferences, JSON.stringify(PREFERENCES), { flush: false });
  }
  // After a crash and a new host name the browser would wait for a computer that was this one.
  const lock = join(profileDir, "SingletonLock");
  const holder = await readlink(lock).catch(() => null);
  if (holder !== null && holder.replace(/-\d+$/, "") !== host) await rm(lock, { force: true });
}
