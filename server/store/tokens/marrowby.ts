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

/** A token that this machine was issued comes before one that the user pasted. */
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

/** The file may hold anything: people edit it by hand. */
function trimmed(value: unknown): string {
  return textOf(value).trim();
}

/**
 * What this machine stores at this moment, for processes that an agent has started: the token in their environment is
 * refused after the user has connected anew, and counts only while the stored one can't be read.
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

/** Asks the ticket service to forget a token. Never fails: the caller forgets it in any case. Whether it was told. */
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
