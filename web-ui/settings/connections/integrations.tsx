import { type ComponentType, useState } from "react";
import { type IntegrationId, isIntegrationEnabled } from "../../../common/integrations.js";
import { Button } from "../../kit/button.js";
import { rpc } from "../../kit/rpc.js";
import { changeConfig } from "../../shell/save-config.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SavedSwitch } from "../dialog/saved-switch.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { GmailSettingsDialog } from "./gmail-settings-dialog.js";
import { type IntegrationRecord, integrationsCatalogue, withIntegration } from "./integrations-catalogue.js";
import { TeamworkSettingsDialog } from "./teamwork-settings-dialog.js";

/** The dialogs of services that need more settings than a switch. */
const optionDialogs: Partial<Record<IntegrationId, ComponentType<{ onClose: () => void }>>> = {
  gmail: GmailSettingsDialog,
  teamwork: TeamworkSettingsDialog,
};

/** Lets the user switch on the services that the app may use. */
export default function IntegrationsSettings({ config }: Pick<ConfiguredPaneProps, "config">) {
  return (
    <>
      <p className="mb-5 note-width text-muted">
        Turn on the services Plenara can use. Only enabled integrations appear in task-source and email
        pickers.
      </p>
      {integrationsCatalogue.map(({ category, integrations }) => (
        <SettingsSection key={category} title={category}>
          {integrations.map((integration) => (
            <IntegrationRow
              key={integration.id}
              integration={integration}
              isEnabled={isIntegrationEnabled(config, integration.id)}
            />
          ))}
        </SettingsSection>
      ))}
    </>
  );
}

interface IntegrationRowProps {
  integration: IntegrationRecord;
  isEnabled: boolean;
}

function IntegrationRow({ integration, isEnabled }: IntegrationRowProps) {
  const { id, name, description, isReserved } = integration;
  const cache = rpc.useUtils();
  const [isOpen, setOpen] = useState(false);
  const readiness = rpc.integrations.readiness.useQuery().data;
  const state = id === "outlook" ? undefined : readiness?.[id];
  const Options = optionDialogs[id];
  const close = () => {
    setOpen(false);
    void cache.integrations.readiness.invalidate();
  };
  return (
    <div className="flex flex-wrap items-start justify-between gap-x-6 gap-y-2">
      {/* If there isn't enough space, the state moves below the text. */}
      <div className="min-w-0 flex-[1_1_16rem]">
        <SavedSwitch
          label={name}
          hint={description}
          checked={isEnabled}
          disabled={isReserved}
          onSave={(isOn) => changeConfig("integrations", (stored) => withIntegration(stored, id, isOn))}
        />
        {isEnabled && !isReserved && state && !state.ok && (
          <p className="mt-1 pl-12 text-label text-warn">{state.remedy}</p>
        )}
      </div>
      <div className="flex shrink-0 items-center gap-3">
        <span className={state?.ok ? "text-label text-running" : "text-label text-muted"}>
          {isReserved ? "Not wired up yet" : state?.label}
        </span>
        {isEnabled && Options && (
          <Button type="button" size="sm" aria-label={`Options of ${name}`} onClick={() => setOpen(true)}>
            Options
          </Button>
        )}
      </div>
      {isOpen && Options && <Options onClose={close} />}
    </div>
  );
}
