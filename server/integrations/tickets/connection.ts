/*
 * Manages the connection to Marrowby and hands out clients built from the stored credentials.
 * `connect` tries a typed address and token before it saves them, and `disconnect` revokes an
 * issued token and removes everything saved. Work that needs Marrowby goes through `withMarrowby`,
 * which builds a client for each call and turns plain errors into BAD_REQUEST. Pasted credentials
 * live both in the stored settings and in `ctx.config`; the stored copy is changed first, so a
 * failed save leaves the other untouched.
 */
import type { AppConfig } from "../../../common/records/config.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { readConfigForUpdate, updateConfig } from "../../store/config.js";
import {
  type MarrowbyCredentials,
  marrowbyCredentialSource,
  marrowbyCredentials,
  pastedMarrowbyCredentials,
  revokeIssuedMarrowbyToken,
} from "../../store/tokens/marrowby.js";
import {
  clearMintedToken,
  getIssuedMarrowbyToken,
  mintedTokensReady,
} from "../../store/tokens/minted-tokens.js";
import { forgetDestination, readTimeConfig } from "../time/time-settings.js";
import { createMarrowbyClient, type MarrowbyClient } from "./marrowby-client.js";

interface Context {
  config: AppConfig;
}

export interface MarrowbyUser {
  ok: true;
  name: string;
  email: string | null;
  timezone: string | null;
}

const EXAMPLE_ADDRESS = "https://marrowby.example.com";

async function storedCredentials(): Promise<MarrowbyCredentials | null> {
  return marrowbyCredentials((await readTimeConfig()).stored);
}

/**
 * Reads the credentials on each call, so a new token applies from the next call on.
 */
export async function requireMarrowbyClient(): Promise<MarrowbyClient> {
  const credentials = await storedCredentials();
  if (credentials) return createMarrowbyClient(credentials);
  throw new RpcError(
    "PRECONDITION_FAILED",
    "Marrowby is not connected. Connect it in Settings → Connections → Integrations.",
  );
}

/** Runs a task that needs Marrowby. `otherwise` is the error message if the failure has none. */
export async function withMarrowby<T>(
  otherwise: string,
  task: (client: MarrowbyClient) => Promise<T>,
): Promise<T> {
  return orBadRequest(otherwise, task(await requireMarrowbyClient()));
}

export async function orBadRequest<T>(otherwise: string, task: Promise<T>): Promise<T> {
  try {
    return await task;
  } catch (error) {
    // An `RpcError` already has a fitting code and message, so it passes unchanged.
    if (error instanceof RpcError) throw error;
    throw new RpcError("BAD_REQUEST", errorMessage(error) || otherwise);
  }
}

/**
 * Reports only what is stored and doesn't contact Marrowby. `configured` therefore doesn't say
 * that the token still works; `verify` finds that out.
 */
export async function status(): Promise<{
  configured: boolean;
  baseUrl: string;
  source: "quellan" | "pasted" | null;
}> {
  const { stored } = await readTimeConfig();
  const credentials = marrowbyCredentials(stored);
  return {
    configured: credentials !== null,
    baseUrl: credentials?.baseUrl ?? "",
    source: marrowbyCredentialSource(stored),
  };
}

/** Saves an address and a token, but only if Marrowby accepts them. */
export async function connect(
  ctx: Context,
  typed: { baseUrl: string; apiToken: string },
): Promise<MarrowbyUser> {
  const baseUrl = normalizeMarrowbyAddress(typed.baseUrl);
  const credentials = pastedMarrowbyCredentials({
    marrowbyBaseUrl: baseUrl,
    marrowbyApiToken: typed.apiToken,
  });
  if (!credentials) throw new RpcError("BAD_REQUEST", "Enter the Marrowby address and a token.");
  // Has to come before the save: if Marrowby refuses the token, the previous connection stays as
  // it was.
  const user = await orBadRequest("Marrowby rejected that token", whoami(createMarrowbyClient(credentials)));
  const pasted = { marrowbyBaseUrl: credentials.baseUrl, marrowbyApiToken: credentials.apiToken };
  await updateConfig((config) => {
    Object.assign(config, pasted);
  });
  Object.assign(ctx.config, pasted);
  return user;
}

/** Returns the typed address, with https if it has no scheme. Throws if it isn't valid. */
export function normalizeMarrowbyAddress(typed: string): string {
  const text = typed.trim();
  const address = /^[a-z0-9+.-]+:\/\//i.test(text) ? text : `https://${text}`;
  const url = URL.canParse(address) ? new URL(address) : null;
  // Returns the text and not `url.href`, so the address stays as it was typed, apart from the
  // outer spaces and an added scheme.
  if (url && /^https?:$/.test(url.protocol) && url.hostname) return address;
  throw new RpcError("BAD_REQUEST", `Enter the Marrowby address, for example ${EXAMPLE_ADDRESS}.`);
}

export function verify(): Promise<MarrowbyUser> {
  return withMarrowby("Marrowby rejected the saved token", whoami);
}

async function whoami(client: MarrowbyClient): Promise<MarrowbyUser> {
  // The defaults turn missing fields into null, so the result always has both.
  const { name, email = null, timezone = null } = await client.whoami();
  return { ok: true, name, email, timezone };
}

/** Deletes the token, even if Marrowby can't be asked to revoke it. `revoked`: whether Marrowby did. */
export async function disconnect(ctx: Context): Promise<{ ok: true; revoked: boolean }> {
  // Read the settings first. If they can't be read, this throws before the token is deleted.
  const config = await readConfigForUpdate();
  // An empty string stands for "no issued token", also while the minted tokens aren't ready.
  const token = mintedTokensReady() ? getIssuedMarrowbyToken() : "";
  // Only an issued token is revoked; a pasted one is just deleted below. Without a token Marrowby
  // isn't asked, and `revoked` is false.
  const revoked = token !== "" && (await revokeIssuedMarrowbyToken(config, token));
  if (mintedTokensReady()) await clearMintedToken("marrowby");
  await updateConfig((current) => {
    delete current.marrowbyBaseUrl;
    delete current.marrowbyApiToken;
    current.marrowbyFromQuellan = false;
    forgetDestination(current, "marrowby");
  });
  // The running configuration has its own copy, which would otherwise keep the deleted
  // credentials.
  delete ctx.config.marrowbyBaseUrl;
  delete ctx.config.marrowbyApiToken;
  return { ok: true, revoked };
}
