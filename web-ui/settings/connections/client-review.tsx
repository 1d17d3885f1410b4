/*
 * Shows or edits the base address for client review links. An organization's connection takes
 * precedence and is displayed without an input; without one, the user edits the locally stored
 * setting, which is checked as a whole address.
 */
import { isWholeAddress } from "../../../common/web-address.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { textSetting } from "../../shell/saved-settings.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { OrgManagedNotice, OrgManagedValues, useConnection } from "./org-managed.js";

export default function ClientReviewPane({ config }: ConfiguredPaneProps) {
  // The review address is one of the values of the "cloudflare" connection, so this pane reads
  // that connection and limits the display to `reviewBaseUrl`.
  const connection = useConnection("cloudflare");
  return (
    <SettingsSection title="Client review" hint="Where client review links point.">
      {connection?.source === "organization" ? (
        <>
          <OrgManagedNotice stale={connection.stale} supersedes={false} />
          <OrgManagedValues values={connection.values} secrets={{}} only={["reviewBaseUrl"]} />
        </>
      ) : (
        <SavedField
          label="Client review base URL"
          type="url"
          placeholder="https://review.example.com"
          hint="Base URL for client review links (Annotate). Left blank, the default review Worker on Cloudflare Workers is used."
          {...textSetting(config, "reviewBaseUrl", { isWhole: isWholeAddress })}
        />
      )}
    </SettingsSection>
  );
}
