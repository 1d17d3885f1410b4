import { pageStorage } from "../../kit/page-storage.js";

const movedKeys = [
  ["videde:lastSessionId", "focus:lastSessionId"],
  ["videde:tourSeen", "focus:tourSeen"],
  ["voxbury:videdeRailOpen", "voxbury:focusRailOpen"],
  ["voxbury:videdeInjectoryCollapsed", "voxbury:focusInjectoryCollapsed"],
  ["voxbury:videdeRailOrder", "voxbury:focusRailOrder"],
] as const;

const MODE_KEY = "voxbury:appMode";

/**
 * Renames what earlier versions stored under other names: some keys, and the mode "focus". If a new key already has a
 * value, that value is kept.
 */
export function migrateLocalStorageKeys(storage: Storage | null = pageStorage()): void {
  if (!storage) return;
  try {
    for (const [oldKey, newKey] of movedKeys) {
      const value = storage.getItem(oldKey);
      if (value !== null && storage.getItem(newKey) === null) storage.setItem(newKey, value);
      storage.removeItem(oldKey);
    }
    if (storage.getItem(MODE_KEY) === "videde") storage.setItem(MODE_KEY, "focus");
  } catch {
    // The remaining keys keep their old names.
  }
}
