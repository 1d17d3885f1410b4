import type { AppConfig } from "./records/config.js";

export type IntegrationId = "gmail" | "outlook" | "teamwork" | "github" | "gitlab";

/** An integration is off until the user turns it on. */
export function isIntegrationEnabled(
  { integrations, gmail }: Pick<AppConfig, "integrations" | "gmail">,
  id: IntegrationId,
): boolean {
  // Older versions stored whether Gmail is on in `gmail.enabled`.
  return integrations?.[id]?.enabled ?? (id === "gmail" && gmail?.enabled === true);
}
