import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isObject, parseJson } from "../../../common/json.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { runProcess } from "../../lib/process/run-process.js";
import { keychainOff } from "../../store/tokens/keychain.js";

export type SubscriptionTier = "ultra" | "max" | "pro" | "team" | "enterprise";

const KEYCHAIN_LIMIT_MS = 2_000;

/**
 * Returns the access token that the agent signed in with. Null if there is none. Read it for each use; never store it,
 * log it or pass it on.
 */
export function readClaudeAccessToken(): Promise<string | null> {
  return readCredential(accessTokenOf);
}

/** Returns the plan of the account that the agent is signed in to. Null if unknown. */
export function currentSubscriptionTier(): Promise<SubscriptionTier | null> {
  return readCredential(readSubscriptionTier);
}

/** Reads the plan from the text of a credential. Null if we don't know that plan. */
export function readSubscriptionTier(text: string): SubscriptionTier | null {
  const credential = parseCredential(text);
  const [type, limits] = [credential.subscriptionType, credential.rateLimitTier].map((value) =>
    typeof value === "string" ? value.toLowerCase() : "",
  );
  if (type === "ultra" || /ultra|max_20x/.test(limits ?? "")) return "ultra";
  return type === "max" || type === "pro" || type === "team" || type === "enterprise" ? type : null;
}

function accessTokenOf(text: string): string | null {
  const { accessToken } = parseCredential(text);
  return typeof accessToken === "string" && accessToken ? accessToken : null;
}

function parseCredential(text: string): Record<string, unknown> {
  const { claudeAiOauth } = Object(parseJson(text));
  return isObject(claudeAiOauth) ? claudeAiOauth : {};
}

/**
 * Reads the agent's credential from the keychain, if the agent uses one. Otherwise, or if `read` finds nothing there,
 * reads it from the agent's file.
 */
async function readCredential<T>(read: (text: string) => T | null): Promise<T | null> {
  const folder = claudeConfigDir().normalize("NFC");
  const kept = await readKeychainItem(folder);
  const value = kept ? read(kept) : null;
  if (value !== null) return value;
  const file = await readFile(join(folder, ".credentials.json"), "utf8").catch(() => null);
  return file === null ? null : read(file);
}

async function readKeychainItem(folder: string): Promise<string | null> {
  if (process.platform !== "darwin" || keychainOff()) return null;
  // The agent has a credential for each of its settings folders, and adds a hash of the folder to its name.
  const mark = createHash("sha256").update(folder).digest("hex").slice(0, 8);
  const service = `Claude Code-credentials${process.env.CLAUDE_CONFIG_DIR ? `-${mark}` : ""}`;
  const { code, stdout } = await runProcess("security", ["find-generic-password", "-s", service, "-w"], {
    timeoutMs: KEYCHAIN_LIMIT_MS,
  });
  return code === 0 ? stdout.trim() : null;
}
