import { ownEntries } from "../../../common/json.js";
import { isSecretConfigKey } from "./secret-keys.js";

/** Shown instead of a stored secret. If a form sends it back, the stored secret stays. */
export const HIDDEN_SECRET = "••••••••";

/** Replaces each secret in the object with `HIDDEN_SECRET`. */
export function hideSecretsIn(value: unknown): void {
  if (typeof value !== "object" || value === null) return;
  for (const [key, member] of Object.entries(value)) {
    if (!isSecretConfigKey(key)) hideSecretsIn(member);
    else if (member) Reflect.set(value, key, HIDDEN_SECRET);
  }
}

/** Returns a copy in which each hidden secret is the stored one again. If none is stored, the key is removed. */
export function restoreSecrets(value: unknown, stored: unknown): unknown {
  if (Array.isArray(value)) {
    const before: unknown[] = Array.isArray(stored) ? stored : [];
    return value.map((entry, index) => restoreSecrets(entry, before[index]));
  }
  if (typeof value !== "object" || value === null) return value;
  const before = new Map(ownEntries(stored));
  const entries = Object.entries(value).map(([key, member]) => {
    const isCovered = isSecretConfigKey(key) && member === HIDDEN_SECRET;
    return [key, isCovered ? before.get(key) : restoreSecrets(member, before.get(key))];
  });
  return Object.fromEntries(entries.filter(([, member]) => member !== undefined));
}
