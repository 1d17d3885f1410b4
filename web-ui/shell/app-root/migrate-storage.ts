import { pageStorage } from "../../kit/page-storage.js";

const movedKeys = [
  ["videde:lastSessionId", "focus:lastSessionId"],
  ["videde:tourSeen", "focus:tourSeen"],
  ["voxbury:videdeRailOpen", "voxbury:focusRailOpen"],
  ["voxbury:videdeInjectoryCollapsed", "voxbury:focusInjectoryCollapsed"],
  ["voxbury:videdeRailOrder", "voxbury:focusRailOrder"],
] as const;

const MODE_KEY = "voxbury:appMode";

/** Moves what earlier versions kept under other names. A value under the new name wins. */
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
    // What was moved stays moved.
  }
}
