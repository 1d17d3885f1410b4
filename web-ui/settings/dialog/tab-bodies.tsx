/*
 * Renders the bodies of one settings tab and gives each of them the same means to save and close.
 * TabBodies owns the single mutation, so while one body saves, isSaving is true for its neighbours
 * in the tab too. PaneBody then looks at the pane's needsConfig: a pane without it is rendered
 * directly, the others go through ConfiguredPane, which first reads the configuration.
 */
import { useMutation } from "@tanstack/react-query";
import type { AppConfig } from "../../../common/records/config.js";
import { rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { saveConfig } from "../../shell/save-config.js";
import { type SettingsPane, type SettingsPaneProps, settingsPanes } from "./panes.js";
import type { SettingsTab } from "./sections.js";
import { SettingsSection } from "./settings-section.js";

interface TabBodiesProps extends Pick<SettingsPaneProps, "close"> {
  tab: SettingsTab;
}

export function TabBodies({ tab, close }: TabBodiesProps) {
  const { mutateAsync, isPending } = useMutation({
    mutationFn: ({ key, value }: { key: keyof AppConfig; value: unknown }) => saveConfig(key, value),
  });
  const paneProps: SettingsPaneProps = {
    // Hands on the mutation's promise, so a pane can wait until the value is saved and notices if
    // that fails.
    save: (key, value) => mutateAsync({ key, value }),
    isSaving: isPending,
    close,
  };
  const isAlone = tab.bodies.length === 1;
  return tab.bodies.map(({ key, title, hint }) => {
    // The key matters where the body is returned without a wrapper. The wrappers below carry the
    // same key themselves.
    const body = <PaneBody key={key} pane={settingsPanes[key]} paneProps={paneProps} />;
    if (!title) return body;
    if (!isAlone) {
      return (
        <SettingsSection key={key} title={title} hint={hint}>
          {body}
        </SettingsSection>
      );
    }
    // Without a heading, because the tab already shows this title.
    return (
      <div key={key}>
        {hint && <p className="mb-5 note-width text-muted">{hint}</p>}
        {body}
      </div>
    );
  });
}

function PaneBody({ pane, paneProps }: { pane: SettingsPane; paneProps: SettingsPaneProps }) {
  return pane.needsConfig ? (
    <ConfiguredPane Body={pane.Body} paneProps={paneProps} />
  ) : (
    <pane.Body {...paneProps} />
  );
}

interface ConfiguredPaneProps {
  /**
   * Extract picks the panes whose needsConfig is true, so TypeScript knows that this Body takes a
   * config.
   */
  Body: Extract<SettingsPane, { needsConfig: true }>["Body"];
  paneProps: SettingsPaneProps;
}

function ConfiguredPane({ Body, paneProps }: ConfiguredPaneProps) {
  // Always read the configuration again. Users often come here because something has just failed, such as a token that
  // is no longer accepted.
  const config = rpc.config.get.useQuery(undefined, { refetchOnMount: "always" });
  return <ReadState query={config}>{(data) => <Body {...paneProps} config={data} />}</ReadState>;
}
