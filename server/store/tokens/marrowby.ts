import { textOf } from "../../../common/json.js";
import type { AppConfig } from "../../../common/records/config.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { readJsonFile } from "../json-file.js";
import { getConfigPath } from "../paths.js";
import { bearer } from "./bearer.js";
import {
  getIssuedMarrowbyToken,
  getMarrowbyToken,
  mintedTokenPresence,
  reloadMarrowbyToken,
} from "./minted-tokens.js";

/** The ticket service's address and a token for it. */
export interface MarrowbyCredentials {
  baseUrl: string;
  apiToken: string;
}

type MarrowbySettings = Pick<AppConfig, "marrowbyBaseUrl" | "marrowbyApiToken">;

const REVOKE_LIMIT_MS = 5_000;

export function marrowbyBaseUrl(config: MarrowbySettings): string {
  return configuredBaseUrl(config) || ENDPOINTS.marrowby;
}

function configuredBaseUrl(config: MarrowbySettings): string {
  return withoutTrailingSlashes(trimmed(config.marrowbyBaseUrl));
}

/**
 * Returns the credentials for the ticket service. Prefers a token that was issued to this machine to one that the user
 * has pasted. Null if there is neither.
 */
export function marrowbyCredentials(config: MarrowbySettings): MarrowbyCredentials | null {
  const apiToken = getMarrowbyToken();
  return apiToken ? { baseUrl: marrowbyBaseUrl(config), apiToken } : pastedMarrowbyCredentials(config);
}

export function pastedMarrowbyCredentials(config: MarrowbySettings): MarrowbyCredentials | null {
  const baseUrl = configuredBaseUrl(config);
  const apiToken = trimmed(config.marrowbyApiToken);
  return baseUrl && apiToken ? { baseUrl, apiToken } : null;
}

export function marrowbyCredentialSource(config: MarrowbySettings): "quellan" | "pasted" | null {
  if (mintedTokenPresence().marrowby) return "quellan";
  return pastedMarrowbyCredentials(config) ? "pasted" : null;
}

/** The value may have any type, because users edit the configuration by hand. */
function trimmed(value: unknown): string {
  return textOf(value).trim();
}

/**
 * Returns the credentials that this machine stores right now. Use this in processes that an agent has started, because
 * the token in their environment is refused once the user has connected again. That token is only used if the stored
 * one can't be read.
 */
export async function storedMarrowbyCredentials(): Promise<MarrowbyCredentials | null> {
  const config = (await readJsonFile<MarrowbySettings>(getConfigPath())) ?? {};
  try {
    await reloadMarrowbyToken();
  } catch {
    return marrowbyCredentials(config);
  }
  const apiToken = getIssuedMarrowbyToken();
  return apiToken ? { baseUrl: marrowbyBaseUrl(config), apiToken } : pastedMarrowbyCredentials(config);
}

/**
 * Asks the ticket service to revoke a token and returns whether it did. Never throws, because the caller deletes the
 * token anyway.
 */
export async function revokeIssuedMarrowbyToken(config: MarrowbySettings, token: string): Promise<boolean> {
  const baseUrl = marrowbyBaseUrl(config);
  if (!token || !baseUrl.startsWith("https://")) return false;
  try {
    const response = await fetch(`${baseUrl}/api/v1/integration/token`, {
      method: "DELETE",
      headers: { authorization: bearer(token), accept: "application/json" },
      signal: AbortSignal.timeout(REVOKE_LIMIT_MS),
    });
    if (response.status === 200 || response.status === 204) return true;
    warnNotRevoked(`HTTP ${response.status}`);
  } catch (error) {
    warnNotRevoked(errorMessage(error));
  }
  return false;
}

function warnNotRevoked(reason: string): void {
  logWarning("marrowby", `issued token not revoked in Marrowby (${reason}); it is cleared here anyway.`);
}
