/*
 * Builds a list of the credentials set on this machine, writes it to a private file and sums it up
 * for the terminal. A fixed table decides which settings are looked up and what the user should do
 * with each. A redacted export holds only fingerprints, and the same flag later decides how strict
 * the writing is about permissions and which advice the summary ends with. The folder is checked
 * before anything is written, and the file's mode before it gets its final name.
 */
import { createHash } from "node:crypto";
import { rm, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { ownEntries, textOf } from "../../../common/json.js";
import type { AppConfig } from "../../../common/records/config.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { errorMessage } from "../../lib/log.js";

/**
 * Decides under which heading of the summary a credential appears. It is independent of `scope`:
 * the Google client secret belongs to the organization but stays local.
 */
type Disposition = "stays-local" | "provisioned" | "organization";

interface Credential {
  /**
   * A dotted path into the configuration, such as "models.providers.openai.apiKey".
   */
  path: string;
  label: string;
  scope: "personal" | "organization";
  disposition: Disposition;
  note: string;
  /** Whether the token was issued to this machine, so that its value is of no use elsewhere. */
  minted?: true;
}

export interface ExportedKey extends Credential {
  value?: string;
  /** The same on two machines that have the same value. */
  fingerprint: string;
}

export interface KeysExport {
  generatedAt: string;
  redacted: boolean;
  warning: string;
  keys: ExportedKey[];
  context: Record<string, string>;
  notExported: string[];
}

const own = (path: string, label: string, note: string): Credential => ({
  path,
  label,
  scope: "personal",
  disposition: "stays-local",
  note,
});
/**
 * An empty `to` drops the part about billing: "Yours, held at OpenAI and billed to your key."
 * becomes "Yours, held at" and the provider alone.
 */
const billed = (name: string, label: string, provider: string, to = "billed to your key"): Credential =>
  own(
    `models.providers.${name}.apiKey`,
    label,
    `Yours, held at ${provider}${to && ` and ${to}`}. Stays on this machine.`,
  );

/** All credentials that this program knows, and what happens to each one when the organization issues them. */
const CREDENTIALS: readonly Credential[] = [
  own(
    "teamworkApiKey",
    "Teamwork API key",
    "Yours, held at Teamwork, which attributes actions to the key's owner. Stays on this machine.",
  ),
  own(
    "clockifyApiKey",
    "Clockify API key",
    "Yours, held at Clockify. Time entries belong to whoever the key belongs to. Stays on this machine.",
  ),
  own(
    "marrowbyApiToken",
    "Marrowby integration token",
    "Issued per person under Marrowby My Account > API tokens; works only for ticket lookup and time logging.",
  ),
  {
    path: "cloud.apiToken",
    label: "Plenara Worker token",
    scope: "personal",
    disposition: "provisioned",
    note: "Brain access. Quellan mints this per user once their account is provisioned; delete this one then.",
    minted: true,
  },
  {
    path: "googleOAuthClientId",
    label: "Google OAuth client id",
    scope: "organization",
    disposition: "organization",
    note: "Identifies one OAuth application, not a person. Registered against the organization's environment.",
  },
  {
    path: "googleOAuthClientSecret",
    label: "Google OAuth client secret",
    scope: "organization",
    disposition: "stays-local",
    note: "One application secret; every copy is the same value. Stays here: the OAuth exchange runs on this machine, and Quellan holds the client id beside it but refuses this.",
  },
  {
    path: "studioToken",
    label: "Fennick bearer token",
    scope: "organization",
    disposition: "organization",
    note: "Service token for a Fennick deployment. Registered against the environment.",
  },
  billed("anthropic", "Anthropic API key", "Anthropic"),
  billed("openai", "OpenAI API key", "OpenAI"),
  billed("gemini", "Gemini API key", "Google"),
  billed("custom", "Custom provider API key", "whatever models.providers.custom.baseUrl points at", ""),
];

/**
 * These settings are exported with their values even if the export is redacted, so no path to a
 * secret may be added.
 */
const CONTEXT = [
  ...["teamworkSiteUrl", "marrowbyBaseUrl", "cloud.workersUrl", "studioBaseUrl", "reviewBaseUrl"],
  "models.providers.custom.baseUrl",
];

const REDACTED_WARNING =
  "No secrets in this file — only fingerprints. Two files sharing a fingerprint hold the same value, which is how an organization credential copied onto several machines is spotted without anyone sending one.";
const SECRETS_WARNING =
  "THIS FILE CONTAINS SECRETS IN PLAIN TEXT. Hand it over through something that does not keep a copy, never email or chat. Delete it once it has been received, and rotate anything in it that you cannot account for.";

export function buildKeysExport(
  config: AppConfig,
  { brainToken, redacted, now }: { brainToken: string; redacted: boolean; now: Date },
): KeysExport {
  const keys = CREDENTIALS.flatMap((credential): ExportedKey[] => {
    // The token of this machine comes from the caller, not from the configuration.
    const value = credential.minted ? brainToken : valueAt(config, credential.path);
    // Blank values count as not set, so the export lists only credentials that exist here.
    if (!value.trim()) return [];
    // Hashes the value as it is stored, including spaces around it, and keeps 12 hex digits,
    // enough to compare exports without showing the value.
    const fingerprint = createHash("sha256").update(value).digest("hex").slice(0, 12);
    return [{ ...credential, ...(!redacted && !credential.minted && { value }), fingerprint }];
  });
  const context = CONTEXT.map((path) => [path, valueAt(config, path)]).filter(([, value]) => value?.trim());
  return {
    generatedAt: now.toISOString(),
    redacted,
    warning: redacted ? REDACTED_WARNING : SECRETS_WARNING,
    keys,
    context: Object.fromEntries(context),
    notExported: [
      "google/credentials.json (OAuth refresh tokens — re-authorize instead of copying)",
      "wp-deploy-creds/*.json (per-site WordPress deploy credentials)",
    ],
  };
}

function valueAt(config: AppConfig, path: string): string {
  let value: unknown = config;
  // Goes one level deeper for each part of the path: "cloud.workersUrl" finds `cloud` and then
  // `workersUrl` in it. The map holds only own entries, so an inherited name such as "constructor"
  // finds nothing.
  for (const key of path.split(".")) value = new Map(ownEntries(value)).get(key);
  return textOf(value);
}

export function defaultDestination(redacted: boolean, now: Date): string {
  const kind = redacted ? "inventory" : "keys";
  // The date is in UTC, so near midnight it can differ from the local one. For a redacted export
  // it gives a name like "plenara-inventory-2027-01-05.json".
  return join(homedir(), `plenara-${kind}-${now.toISOString().slice(0, 10)}.json`);
}

const PERMISSIONS = 0o777;
/**
 * The write bits of the group (0o020) and of all others (0o002).
 */
const OTHERS_WRITE = 0o022;
/**
 * In a folder with this bit, as `/tmp` usually has, users can't rename or delete files that belong
 * to somebody else.
 */
const STICKY = 0o1000;

/** Returns why no keys may be written to a folder, for example because other users could replace the file there. */
export async function checkExportDir(dir: string): Promise<{ refuse?: string }> {
  const stats = await stat(dir).catch(() => null);
  if (!stats) return { refuse: `${dir} does not exist.` };
  if (!stats.isDirectory()) return { refuse: `${dir} is not a directory.` };
  // Mode 755 passes because 0o755 & 0o022 is 0. Mode 777 leaves 0o022 and is refused, but 1777
  // passes thanks to the sticky bit.
  if ((stats.mode & OTHERS_WRITE) === 0 || (stats.mode & STICKY) !== 0) return {};
  // `stats.mode` also contains the type of the file, so without the mask the message would show
  // more than "777".
  const mode = (stats.mode & PERMISSIONS).toString(8);
  const refuse = `${dir} is writable by other users (mode ${mode}), so a file written there can be replaced or redirected.`;
  return { refuse };
}

export async function writeKeysExport(
  document: KeysExport,
  file: string,
): Promise<{ ok: true; destination: string } | { ok: false; reason: string }> {
  const { refuse } = await checkExportDir(dirname(file));
  if (refuse) return { ok: false, reason: refuse };
  // Set by the check below and kept out here, because the message at the end reports the mode that
  // was found.
  let mode = 0o600;
  // Runs before the file gets its final name, so that the keys are never readable for other users under that name.
  const isPrivate = async () => {
    // Looks at the temporary file, so this name has to match the one that `replaceFile` writes to.
    // The mode is read back because some filesystems ignore the requested one.
    mode = (await stat(`${file}.tmp`)).mode & PERMISSIONS;
    // Without secrets any mode will do. With secrets it must be exactly 600.
    return document.redacted || mode === 0o600;
  };
  try {
    const text = `${JSON.stringify(document, null, 2)}\n`;
    if (await replaceFile(file, text, { mayRename: isPrivate })) return { ok: true, destination: file };
  } catch (error) {
    // A failure to remove the file is ignored, so that the caller learns the first error and not
    // this one.
    await rm(`${file}.tmp`, { force: true }).catch(() => undefined);
    return { ok: false, reason: errorMessage(error) };
  }
  // Reached only if `replaceFile` didn't throw but reported that the file wasn't put in place.
  const reason = `${file} came back as mode ${mode.toString(8)} rather than 600, so this filesystem does not enforce permissions. The file has been removed; write it somewhere that does.`;
  return { ok: false, reason };
}

/**
 * The order here is the order in the summary. A new disposition needs an entry, or its keys would
 * be counted in the first line but not listed.
 */
const GROUPS: [Disposition, string[]][] = [
  [
    "stays-local",
    [
      "Nothing to do. These are yours, held in your own name at someone else's",
      "service, and they stay on this machine:",
    ],
  ],
  [
    "provisioned",
    ["Quellan mints these per user when your account is provisioned. Delete these", "copies once it has:"],
  ],
  [
    "organization",
    [
      "One value the organization shares, registered once against its environment.",
      "Also comes off this machine, once it is registered:",
    ],
  ],
];

export function keysExportSummary({ keys, redacted }: KeysExport, file: string): string[] {
  const groups = GROUPS.flatMap(([disposition, heading]) => {
    const rows = keys.filter((key) => key.disposition === disposition);
    // A group without keys loses its heading too. The empty string at the end separates a group
    // from what follows.
    return rows.length > 0 ? [...heading, ...rows.map(({ label, path }) => `  ${label}  (${path})`), ""] : [];
  });
  const advice = redacted
    ? [
        "Fingerprints only, no secrets. Safe to share so duplicate copies of one",
        "organization credential can be spotted across machines.",
      ]
    : [
        "THIS FILE CONTAINS SECRETS IN PLAIN TEXT.",
        "It is mode 600, so only you can read it. That protection ends the moment it",
        "is attached to an email or pasted into a chat, both of which keep a copy",
        "forever. Hand it over through something that does not, delete it afterwards,",
        "and rotate anything you cannot account for.",
        "",
        "Run with --redacted for a version carrying no secrets at all.",
      ];
  // Zero takes the plural as well: "Wrote 0 credentials to".
  const noun = keys.length === 1 ? "credential" : "credentials";
  return [`Wrote ${keys.length} ${noun} to ${file}`, "", ...groups, ...advice];
}
