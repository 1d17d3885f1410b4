/*
 * Keeps this machine's WordPress sites in a JSON file and their two passwords in the keychain, or
 * in the same file if there is no keychain. Reading puts both together again, so callers get
 * complete entries either way. Changes to the list go through `changeSites`, which works on the
 * file's current content.
 */
import { isWordpressSite, type WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { log } from "../../lib/log.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { readStateFile, UNCHANGED, UnreadableFileError, updateJsonFile } from "../../store/json-file.js";
import { getConfigPath, getWordpressSitesPath } from "../../store/paths.js";
import { keychainTokenStore, type SecretItems } from "../../store/tokens/keychain.js";
import { SecretStore } from "../../store/tokens/secret-store.js";
import { mergeSite } from "./merge-site.js";

const SECRETS = ["password", "wpAppPassword"] as const;
type Secret = (typeof SECRETS)[number];

/** Returns this machine's own WordPress sites. Their passwords are in its keychain, or in the file if there is none. */
export async function listLocalSites(items = keychainTokenStore()): Promise<WordpressSiteEntry[]> {
  const entries = listOf((await readStateFile<object>(getWordpressSitesPath())).value);
  const secrets = openSecrets(items);
  if (!secrets.hasKeychain) return entries;
  // Load all secrets in one go, because `read` below returns them without waiting.
  await secrets.load(entries.flatMap(({ id }) => SECRETS.map((kind) => itemOf(id, kind))));
  return entries.map((entry) => {
    // A password that is still in the file wins over the one in the keychain. If neither has one,
    // the field is left out.
    const kept = SECRETS.map((kind) => [kind, entry[kind] || secrets.read(itemOf(entry.id, kind))]);
    return { ...entry, ...Object.fromEntries(kept.filter(([, secret]) => secret)) };
  });
}

/** Saves a site. A missing password keeps the stored one, an empty one deletes it. */
export async function upsertLocalSite(
  entry: WordpressSiteEntry,
  items = keychainTokenStore(),
  began?: object,
): Promise<void> {
  assertPlainName(entry.id, "site");
  const secrets = openSecrets(items);
  const stored = listOf((await readStateFile<object>(getWordpressSitesPath())).value);
  // Refuse conflicting edits first, before any password has changed.
  if (began) await mergeSite(stored, entry, began);
  // Write to the keychain first, because that may take longer than other processes wait for the file.
  if (secrets.hasKeychain) for (const each of [...stored, entry]) await hide(secrets, each);
  // The file may have changed since `stored` was read, so the merge is repeated on its current
  // entries.
  await changeSites(async (entries) => {
    const known = entries.find(({ id }) => id === entry.id);
    const merged = began ? await mergeSite(entries, entry, began) : entry;
    // With "old" stored, an undefined password keeps "old", while an empty one overrides it and is
    // then dropped by `withSecrets`.
    const next = withSecrets(merged, { ...known, ...definedSecrets(entry) });
    next.updatedAt = new Date().toISOString();
    const list = known ? entries.map((each) => (each.id === entry.id ? next : each)) : [...entries, next];
    // Passwords that were still in the file have been moved to the keychain above, so all entries
    // are written without them.
    return secrets.hasKeychain ? list.map((each) => withSecrets(each, {})) : list;
  });
}

/**
 * An unknown id is no error. Without a keychain, the passwords disappear together with the entry.
 */
export async function removeLocalSite(id: string, items = keychainTokenStore()): Promise<void> {
  await changeSites((entries) => entries.filter((entry) => entry.id !== id));
  const secrets = openSecrets(items);
  if (secrets.hasKeychain) for (const kind of SECRETS) await secrets.remove(itemOf(id, kind));
}

function openSecrets(items: SecretItems): SecretStore {
  const options = { items, configPath: getConfigPath(), log: (line: string) => log("sites", line) };
  return new SecretStore(options, new Map());
}

const itemOf = (id: string, kind: Secret) => `wordpress-site:${id}:${kind}`;

/**
 * Undefined leaves the keychain as it is. `upsertLocalSite` passes the new entry last, so its
 * password replaces one that the file still had for that site.
 */
async function hide(secrets: SecretStore, entry: WordpressSiteEntry): Promise<void> {
  for (const kind of SECRETS) {
    const secret = entry[kind];
    if (secret) await secrets.store(itemOf(entry.id, kind), secret);
    else if (secret === "") await secrets.remove(itemOf(entry.id, kind));
  }
}

function definedSecrets(entry: WordpressSiteEntry): Partial<Record<Secret, string>> {
  return Object.fromEntries(
    SECRETS.flatMap((kind) => (entry[kind] === undefined ? [] : [[kind, entry[kind]]])),
  );
}

/** Returns the entry with the passwords in `from` instead of its own. */
function withSecrets(entry: WordpressSiteEntry, from: Partial<Record<Secret, string>>): WordpressSiteEntry {
  // Take both out first, so that an absent or empty password in `from` leaves no field behind.
  const { password: _, wpAppPassword: __, ...rest } = entry;
  const { password, wpAppPassword } = from;
  return { ...rest, ...(password && { password }), ...(wpAppPassword && { wpAppPassword }) };
}

type Entries = WordpressSiteEntry[];

async function changeSites(change: (entries: Entries) => Entries | Promise<Entries>): Promise<void> {
  await updateJsonFile<object>(getWordpressSitesPath(), async (current) => {
    const entries = listOf(current);
    const next = await change(entries);
    // Don't create a file just to store an empty list.
    return current === null && next.length === 0 ? UNCHANGED : next;
  });
}

function listOf(value: object | null): WordpressSiteEntry[] {
  if (value === null) return [];
  // One invalid entry rejects the whole list. Treating it as empty would let the next save
  // overwrite every site.
  if (!Array.isArray(value) || !value.every(isWordpressSite))
    throw new UnreadableFileError(getWordpressSitesPath());
  return value;
}
