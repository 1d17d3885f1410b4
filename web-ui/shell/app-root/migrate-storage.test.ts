import { expect, it } from "vitest";
import { migrateLocalStorageKeys } from "./migrate-storage.js";

/** A stand-in for the browser's storage. Writing the key `failing` throws. */
function storageOf(content: Record<string, string>, failing = ""): Storage {
  const map = new Map(Object.entries(content));
  return {
    getItem: (key) => map.get(key) ?? null,
    setItem(key, value) {
      if (key === failing) throw new Error("full");
      map.set(key, value);
    },
    removeItem: (key) => void map.delete(key),
    key: (index) => [...map.keys()][index] ?? null,
    clear: () => map.clear(),
    get length() {
      return map.size;
    },
  };
}

const contentOf = (storage: Storage) =>
  Object.fromEntries(
    Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? "").map((key) => [
      key,
      storage.getItem(key),
    ]),
  );

it.each([
  ["moves a value", { "videde:tourSeen": "1" }, { "focus:tourSeen": "1" }],
  [
    "lets a newer value win",
    { "videde:lastSessionId": "a", "focus:lastSessionId": "b" },
    { "focus:lastSessionId": "b" },
  ],
  ["renames the mode", { "voxbury:appMode": "videde" }, { "voxbury:appMode": "focus" }],
  ["leaves another mode", { "voxbury:appMode": "page:videde" }, { "voxbury:appMode": "page:videde" }],
])("%s", (_, before, after) => {
  const storage = storageOf(before);
  migrateLocalStorageKeys(storage);
  expect(contentOf(storage)).toEqual(after);
});

it("stops silently if the storage fails, and keeps what it couldn't move", () => {
  const storage = storageOf({ "videde:tourSeen": "1" }, "focus:tourSeen");
  migrateLocalStorageKeys(storage);
  expect(contentOf(storage)).toEqual({ "videde:tourSeen": "1" });
});
