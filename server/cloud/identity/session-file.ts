import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { isObject, parseJson } from "../../../common/json.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { errorMessage } from "../../lib/log.js";
import { ensureDir } from "../../store/json-file.js";
import type { SecretBox } from "../../store/tokens/secret-box.js";

/** A sign-in to the identity service, as stored on this machine. */
export interface QuellanSession {
  accessToken: string;
  refreshToken?: string;
  /** ISO 8601. */
  expiresAt?: string;
  /** The organization that the account belongs to. */
  organizationUuid?: string;
}

/** The desktop application's session. The command line has its own file, because the two use different keys. */
export const SESSION_FILE = "quellan-session.bin";
export const CLI_SESSION_FILE = "quellan-session-cli.bin";

const NO_BOX =
  "This system has no secure storage available, so Plenara will not encrypt the Quellan session — and it will not write it unencrypted. Sign in again once a keychain is available.";

/**
 * Throws if no session can be stored here. Call this before a sign-in, because the sign-in replaces this machine's
 * credentials even if its session can't be stored.
 */
export async function assertCanKeepSession(box: SecretBox): Promise<void> {
  if (!box.available()) throw new Error(NO_BOX);
  try {
    await box.encrypt("");
  } catch (error) {
    throw new Error(`Could not reach ${keyStoreName()}: ${errorMessage(error).trim()}`);
  }
}

function keyStoreName(): string {
  if (process.platform === "darwin") return "the Keychain";
  if (process.platform === "win32") return "the data protection of Windows";
  return "the Secret Service through secret-tool (install libsecret, and run gnome-keyring or KWallet)";
}

export async function saveSession(
  dataDir: string,
  box: SecretBox,
  session: QuellanSession,
  fileName = SESSION_FILE,
): Promise<void> {
  if (!box.available()) throw new Error(NO_BOX);
  const bytes = await box.encrypt(JSON.stringify(session));
  await ensureDir(dataDir);
  await replaceFile(join(dataDir, fileName), bytes);
}

/** Null if the user isn't signed in, or if the session can't be read. They then have to sign in again. */
export async function loadSession(
  dataDir: string,
  box: SecretBox,
  fileName = SESSION_FILE,
): Promise<QuellanSession | null> {
  const bytes = await readFile(join(dataDir, fileName)).catch(() => null);
  if (!bytes || !box.available()) return null;
  return parseSession(await box.decrypt(bytes).catch(() => ""));
}

export async function clearSession(dataDir: string, fileName = SESSION_FILE): Promise<void> {
  await rm(join(dataDir, fileName), { force: true });
}

export function parseSession(text: string): QuellanSession | null {
  const value = parseJson(text);
  if (!isObject(value)) return null;
  const textOf = (key: string) => (typeof value[key] === "string" ? value[key] : undefined);
  const accessToken = textOf("accessToken");
  if (!accessToken) return null;
  const rest = {
    refreshToken: textOf("refreshToken"),
    expiresAt: textOf("expiresAt"),
    organizationUuid: textOf("organizationUuid"),
  };
  const known = Object.entries(rest).filter(([, member]) => member !== undefined);
  return { accessToken, ...Object.fromEntries(known) };
}
