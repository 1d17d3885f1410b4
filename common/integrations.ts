import type { AppConfig } from "./records/config.js";

export type IntegrationId = "gmail" | "outlook" | "teamwork" | "github" | "gitlab";

/** Off until the user turns it on. */
export function isIntegrationEnabled(
  { integrations, gmail }: Pick<AppConfig, "integrations" | "gmail">,
  id: IntegrationId,
): boolean {
  // Older versions stored Gmail's switch somewhere else.
  return integrations?.[id]?.enabled ?? (id === "gmail" && gmail?.enabled === true);
}
