import { z } from "zod";
import { appConfigSchema, secretText } from "../../../common/records/config.js";

/** The keys that hold a secret, at any depth of the configuration. */
const SECRET_KEYS = new Set([
  ...secretKeysOf(appConfigSchema),
  // Retired, but an old file may still have it.
  "cloudflareApiToken",
]);

function secretKeysOf(schema: unknown): string[] {
  if (schema instanceof z.ZodOptional) return secretKeysOf(schema.unwrap());
  if (schema instanceof z.ZodRecord) return secretKeysOf(schema.valueType);
  if (!(schema instanceof z.ZodObject)) return [];
  return Object.entries(schema.shape).flatMap(([key, field]) =>
    field === secretText ? key : secretKeysOf(field),
  );
}

export function isSecretConfigKey(key: string): boolean {
  return SECRET_KEYS.has(key);
}

/** Returns a copy in which each secret is replaced by what `replace` returns. Undefined removes the key. */
export function replaceSecrets(value: unknown, replace: (secret: unknown) => unknown): unknown {
  if (Array.isArray(value)) return value.map((entry) => replaceSecrets(entry, replace));
  if (typeof value !== "object" || value === null) return value;
  const entries = Object.entries(value).map(([key, member]) => [
    key,
    isSecretConfigKey(key) ? replace(member) : replaceSecrets(member, replace),
  ]);
  return Object.fromEntries(entries.filter(([, member]) => member !== undefined));
}

/** Returns the configuration, or a part of it, without its secrets. */
export function withoutSecrets(value: unknown): unknown {
  return replaceSecrets(value, () => undefined);
}

/** Checks whether a setting is or contains a secret. Such a value must not be shown to anyone. */
export function holdsSecret(key: string, value: unknown): boolean {
  if (isSecretConfigKey(key)) return true;
  let found = false;
  replaceSecrets(value, () => {
    found = true;
  });
  return found;
}
