/*
 * Lists the integrations by category for display and computes the new switches when one is turned
 * on or off. The catalogue is fixed data; the switches live in the configuration under the same
 * ids.
 */
import type { IntegrationId } from "../../../common/integrations.js";
import type { AppConfig } from "../../../common/records/config.js";

export interface IntegrationRecord {
  id: IntegrationId;
  name: string;
  description: string;
  /** Whether the integration is only listed, because it has no function yet. */
  isReserved?: boolean;
}

export const integrationsCatalogue: readonly {
  category: string;
  integrations: readonly IntegrationRecord[];
}[] = [
  {
    category: "Email",
    integrations: [
      {
        id: "gmail",
        name: "Gmail",
        description:
          "Browse and triage your Gmail inbox and save drafts, connected directly via your Google account.",
      },
      {
        id: "outlook",
        name: "Outlook / Office 365",
        description: "Microsoft Graph. The toggle is reserved; no provider is wired up yet.",
        isReserved: true,
      },
    ],
  },
  {
    category: "Task trackers & code",
    integrations: [
      {
        id: "teamwork",
        name: "Teamwork",
        description: "Browse Teamwork Projects tasks and link them to cards.",
      },
      {
        id: "github",
        name: "GitHub",
        description: "Browse GitHub issues and link them to cards, via the gh CLI.",
      },
      {
        id: "gitlab",
        name: "GitLab",
        description: "Browse GitLab issues and link them to cards, via the glab CLI.",
      },
    ],
  },
];

/** Returns the stored switches with one of them changed. */
export function withIntegration(
  stored: AppConfig["integrations"],
  id: IntegrationId,
  enabled: boolean,
): Record<string, { enabled: boolean }> {
  // Reduces each stored entry to a plain `enabled` flag, which is true only for an object whose
  // `enabled` is exactly true. If `gmail` is on, `github` holds a bare text and `gitlab` is being
  // turned on, the result has `gmail` true, `github` false and `gitlab` true.
  const before = Object.entries(stored ?? {}).map(([key, entry]) => [key, { enabled: isOn(entry) }]);
  // The changed id comes last so that it replaces the stored entry, or adds one if there was none.
  return { ...Object.fromEntries(before), [id]: { enabled } };
}

function isOn(entry: unknown): boolean {
  return typeof entry === "object" && entry !== null && "enabled" in entry && entry.enabled === true;
}
