import type { AppConfig } from "./records/config.js";

export type IntegrationId = "gmail" | "outlook" | "teamwork" | "github" | "gitlab";

/** Whether the user has turned an integration on. All are off by default. */
export function isIntegrationEnabled(
  { integrations, gmail }: Pick<AppConfig, "integrations" | "gmail">,
  id: IntegrationId,
): boolean {
  // Older versions stored whether Gmail is on in `gmail.enabled`.
  return integrations?.[id]?.enabled ?? (id === "gmail" && gmail?.enabled === true);
}
