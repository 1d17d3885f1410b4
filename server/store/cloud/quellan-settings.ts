import type { AppConfig } from "../../../common/records/config.js";
import { ENDPOINTS } from "../../lib/endpoints.js";

/** The address of the identity service and this program's id there. */
export interface QuellanSettings {
  baseUrl: string;
  clientId: string;
}

export function resolveQuellanSettings(
  config: Pick<AppConfig, "quellanBaseUrl" | "quellanClientId">,
  env: NodeJS.ProcessEnv = process.env,
): QuellanSettings {
  return {
    baseUrl: firstFilled(config.quellanBaseUrl, env.QUELLAN_BASE_URL, ENDPOINTS.quellan),
    clientId: firstFilled(config.quellanClientId, env.QUELLAN_CLIENT_ID),
  };
}

/** Checks whether users can sign in, which needs both values. */
export function isConfigured({ baseUrl, clientId }: QuellanSettings): boolean {
  return baseUrl !== "" && clientId !== "";
}

function firstFilled(...values: (string | undefined)[]): string {
  return values.map((value) => value?.trim()).find(Boolean) ?? "";
}
