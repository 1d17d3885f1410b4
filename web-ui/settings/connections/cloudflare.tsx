/*
 * Shows the Cloudflare account, either as the organization has set it or as a local note that the
 * user can edit. A notice about a refused mint comes first and doesn't depend on which of the two
 * is shown.
 */
import { SavedField } from "../../kit/forms/saved-field.js";
import { textSetting } from "../../shell/saved-settings.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { MintRefusedNotice, OrgManagedNotice, OrgManagedValues, useConnection } from "./org-managed.js";

export default function CloudflarePane({ config }: ConfiguredPaneProps) {
  // The result may be undefined, hence the optional chaining below; the pane then falls back to
  // the editable field.
  const connection = useConnection("cloudflare");
  return (
    <SettingsSection title="Cloudflare" hint="The account in which your organization publishes.">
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
          hint="A note for this machine. Publishing goes by your organization's settings and doesn't use it. Find it in the Cloudflare dashboard: Workers & Pages → Account ID."
          {...textSetting(config, "cloudflareAccountId")}
        />
      )}
    </SettingsSection>
  );
}
