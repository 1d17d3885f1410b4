import { afterEach, expect, it, vi } from "vitest";
import { forgetOwnStored, readOwnStored, writeOwnStored } from "./stored.js";

afterEach(() => vi.unstubAllGlobals());

function storage() {
  const texts = new Map<string, string>();
  return {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
    removeItem: (key: string) => void texts.delete(key),
  };
}

it.each<[string, () => void, string]>([
  ["found a session", () => writeOwnStored("session", "first"), "first"],
  ["found the list", () => undefined, ""],
  ["went back to the list", () => forgetOwnStored("session"), ""],
])("a window that %s finds it again after a reload, whatever other windows open", (_, before, shown) => {
  const [one, other] = [storage(), storage()];
  vi.stubGlobal("localStorage", storage());
  vi.stubGlobal("sessionStorage", storage());
  before();
  vi.stubGlobal("sessionStorage", one);
  expect(readOwnStored("session") ?? "").toBe(shown);
  vi.stubGlobal("sessionStorage", other);
  writeOwnStored("session", "second");
  vi.stubGlobal("sessionStorage", one);
  expect(readOwnStored("session") ?? "").toBe(shown);
});
