import type { AppConfig } from "../../../common/records/config.js";

/**
 * The configuration keys that hold a secret, at whatever depth they stand. Who adds a secret to the
 * configuration adds its key here: everything that shows the configuration asks this list.
 */
const SECRET_CONFIG_KEYS: readonly string[] = [
  "apiToken",
  "apiKey",
  "cloudflareApiToken",
  "clockifyApiKey",
  "googleOAuthClientSecret",
  "marrowbyApiToken",
  "marrowbyIssuedToken",
  "studioToken",
  "teamworkApiKey",
];

export function isSecretConfigKey(key: string): boolean {
  return SECRET_CONFIG_KEYS.includes(key);
}

/** A copy in which each secret is what `replace` gives for it; undefined leaves its key out. */
export function replaceSecrets(value: unknown, replace: (secret: unknown) => unknown): unknown {
  if (Array.isArray(value)) return value.map((entry) => replaceSecrets(entry, replace));
  if (typeof value !== "object" || value === null) return value;
  const entries = Object.entries(value).map(([key, member]) => [
    key,
    isSecretConfigKey(key) ? replace(member) : replaceSecrets(member, replace),
  ]);
  return Object.fromEntries(entries.filter(([, member]) => member !== undefined));
}

/** What may be shown of the configuration, or of a part of it. */
export function withoutSecrets(value: unknown): unknown {
  return replaceSecrets(value, () => undefined);
}

/** Whether a setting is or holds a secret, so that its value must not be repeated to anyone. */
export function holdsSecret(key: string, value: unknown): boolean {
  if (isSecretConfigKey(key)) return true;
  let found = false;
  replaceSecrets(value, () => {
    found = true;
  });
  return found;
}

/** Takes the tokens that the token store owns out of a configuration object, in place. */
export function stripConfigTokens(config: AppConfig): void {
  delete config.cloudflareApiToken;
  delete config.marrowbyIssuedToken;
  delete config.cloud?.apiToken;
}
