import { readStored } from "../stored.js";

const loadedAt = performance.now();

export type DebugLog = (message: string, ...details: unknown[]) => void;

/**
 * Returns a function that writes to the browser's console if `localStorage.debug` contains the namespace. The setting
 * can be "terminal:ws", several names with commas between them, "terminal:*" or "*".
 */
export function terminalDebugLogger(namespace: string): DebugLog {
  return (message, ...details) => {
    if (!isWanted(namespace, readStored("debug") ?? "")) return;
    console.log(`[${namespace}] +${(performance.now() - loadedAt).toFixed(1)}ms`, message, ...details);
  };
}

export function isWanted(namespace: string, setting: string): boolean {
  return setting
    .split(",")
    .map((entry) => entry.trim())
    .some(
      (entry) =>
        entry === "*" ||
        entry === namespace ||
        (entry.endsWith(":*") && namespace.startsWith(entry.slice(0, -1))),
    );
}
