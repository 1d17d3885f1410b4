import { isWholeAddress } from "../../../common/web-address.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { SecretField } from "../../kit/forms/secret-field.js";
import { rpc } from "../../kit/rpc.js";
import { FeatureGateReason, useFeatureGate } from "../../shell/feature-gate.js";
import { ReadState } from "../../shell/read-state.js";
import { textSetting } from "../../shell/saved-settings.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SettingsRow, SettingsSection } from "../dialog/settings-section.js";
import { OrgManagedNotice, OrgManagedValues, useConnection } from "./org-managed.js";
import { studioModeText } from "./studio-mode-text.js";

export default function StudioPane({ config, save }: ConfiguredPaneProps) {
  const connection = useConnection("fennick");
  const gate = useFeatureGate("fennick");
  return (
    <>
      <SettingsSection title="Fennick" hint="Asset generation. Your organization sets the connection.">
        {connection?.source === "organization" ? (
          <>
            <OrgManagedNotice {...connection} />
            <OrgManagedValues {...connection} />
          </>
        ) : (
          <FeatureGateReason reason={gate.reason} />
        )}
      </SettingsSection>
      <SettingsSection
        title="Fennick override"
        hint="Point this machine at your own studio deployment instead of the team's. Leave both blank unless you are working on Fennick itself."
      >
        <StudioModeStatus />
        <SavedField
          label="Fennick base URL"
          type="url"
          placeholder="https://studio.example.com"
          hint="Base URL of the hosted Fennick asset service. Leave blank to disable studio asset generation."
          {...textSetting(config, "studioBaseUrl", { isWhole: isWholeAddress })}
        />
        <SecretField
          label="Fennick token"
          hint="Bearer token for the Fennick service (STUDIO_TOKEN)."
          placeholder="Paste the Fennick token"
          isHeld={!!config.studioToken}
          onSave={(token) => save("studioToken", token)}
          onRemove={() => save("studioToken", undefined)}
        />
      </SettingsSection>
    </>
  );
}

function StudioModeStatus() {
  const status = rpc.studio.status.useQuery();
  return (
    <SettingsRow
      label="Studio mode"
      hint="The Fennick editor behind the Studio tab. A loopback Fennick base URL below points it at a checkout instead."
    >
      <ReadState query={status} waiting="…">
        {(known) => <p>{studioModeText(known)}</p>}
      </ReadState>
    </SettingsRow>
  );
}
