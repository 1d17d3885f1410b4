import { ownEntries } from "../../../common/json.js";
import { isSecretConfigKey } from "./secret-keys.js";

/** Stands for a stored secret where the configuration is shown. Sent back, it means the stored one. */
export const HIDDEN_SECRET = "••••••••";

/** Covers each secret that is set, in place. */
export function hideSecretsIn(value: unknown): void {
  if (typeof value !== "object" || value === null) return;
  for (const [key, member] of Object.entries(value)) {
    if (!isSecretConfigKey(key)) hideSecretsIn(member);
    else if (member) Reflect.set(value, key, HIDDEN_SECRET);
  }
}

/** A copy in which each covered secret is the one that `stored` has in that place, or is left out without one. */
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
