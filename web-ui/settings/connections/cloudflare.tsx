import { SavedField } from "../../kit/forms/saved-field.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { MintRefusedNotice, OrgManagedNotice, OrgManagedValues, useConnection } from "./org-managed.js";

export default function CloudflarePane({ config, save }: ConfiguredPaneProps) {
  const connection = useConnection("cloudflare");
  return (
    <SettingsSection title="Cloudflare" hint="Used by Publish Preview and the showcase.">
      <MintRefusedNotice message={connection?.mintRefused} />
      {connection?.source === "organization" ? (
        <>
          <OrgManagedNotice {...connection} />
          <OrgManagedValues values={connection.values} secrets={{}} only={["accountId"]} />
        </>
      ) : (
        <SavedField
          label="Cloudflare Account ID"
          placeholder="0123456789abcdef0123456789abcdef"
          hint="Used by Publish Preview and Showcase when wrangler has access to several Cloudflare accounts. Find it in the Cloudflare dashboard: Workers & Pages → Account ID."
          stored={config.cloudflareAccountId ?? ""}
          onSave={(id) => save("cloudflareAccountId", id || undefined)}
        />
      )}
    </SettingsSection>
  );
}
