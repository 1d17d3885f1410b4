import type { ComponentType } from "react";
import type { AppConfig } from "../../../common/records/config.js";
import { onDemand } from "../../shell/on-demand.js";
import type { StoredConfig } from "../../shell/save-config.js";
import type { BodyKey } from "./sections.js";

export type ConfigView = StoredConfig;

export interface SettingsPaneProps {
  /** The server's configuration. Only set if the pane has `needsConfig`. */
  config?: ConfigView;
  /**
   * Saves a setting. Undefined removes it. Resolves when `config` has the new value, and rejects with the server's
   * message. Use it through `useSavedText` or `useSavedChoice`, which show the message.
   */
  save(key: keyof AppConfig, value: unknown): Promise<void>;
  isSaving: boolean;
  close(): void;
}

/** The props of a pane that needs the configuration. Such a pane isn't shown until the configuration is loaded. */
export type ConfiguredPaneProps = SettingsPaneProps & { config: ConfigView };

export type SettingsPane =
  | { needsConfig: false; Body: ComponentType<SettingsPaneProps> }
  | { needsConfig: true; Body: ComponentType<ConfiguredPaneProps> };

type PaneFile<Props> = () => Promise<{ default: ComponentType<Props> }>;

/** Each pane is the default export of its own file. The file is loaded when its tab is first shown. */
function pane(load: PaneFile<SettingsPaneProps>): SettingsPane;
function pane(load: PaneFile<ConfiguredPaneProps>, options: { needsConfig: true }): SettingsPane;
function pane(
  ...[load, options]:
    | [load: PaneFile<SettingsPaneProps>, options?: undefined]
    | [load: PaneFile<ConfiguredPaneProps>, options: { needsConfig: true }]
): SettingsPane {
  return options ? { needsConfig: true, Body: bodyOf(load) } : { needsConfig: false, Body: bodyOf(load) };
}

const bodyOf = <Props extends object>(load: PaneFile<Props>) =>
  onDemand(() => load().then((file) => file.default));

/** One line per pane. */
export const settingsPanes: Record<BodyKey, SettingsPane> = {
  projects: pane(() => import("../project/projects-pane.js")),
  profile: pane(() => import("../machine/profile.js")),
  theme: pane(() =>
    import("../../theme/appearance-settings.js").then((file) => ({ default: file.AppearanceSettings })),
  ),
  machine: pane(() => import("./machine.js"), { needsConfig: true }),
  trustedFolders: pane(() => import("../machine/trusted-folders.js")),
  editor: pane(() =>
    import("../../theme/editor-settings.js").then((file) => ({ default: file.EditorSettings })),
  ),
  myFeatures: pane(() => import("../features/my-features.js")),
  myUsage: pane(() => import("../usage/my-usage-page.js")),
  brainProjects: pane(() => import("../brain/projects/brain-projects.js")),
  clientBrains: pane(() => import("../brain/client-brains/client-brains.js")),
  brainLog: pane(() => import("../brain/log/brain-log-view.js")),
  cardDefaults: pane(() => import("../cards/card-defaults.js"), { needsConfig: true }),
  templates: pane(() => import("../cards/templates.js"), { needsConfig: true }),
  gettingStarted: pane(() => import("../first-steps/getting-started-page.js"), { needsConfig: true }),
  voxbury: pane(() => import("../connections/voxbury.js"), { needsConfig: true }),
  models: pane(() => import("../connections/provider-credentials.js"), { needsConfig: true }),
  cloudflare: pane(() => import("../connections/cloudflare.js"), { needsConfig: true }),
  clientReview: pane(() => import("../connections/client-review.js"), { needsConfig: true }),
  studio: pane(() => import("../connections/studio.js"), { needsConfig: true }),
  mailgun: pane(() => import("../connections/client-notifications.js")),
  rirorazServer: pane(() => import("../wordpress/riroraz-server.js"), { needsConfig: true }),
  sites: pane(() => import("../wordpress/wordpress-sites.js")),
  orgBrand: pane(() => import("../brand/org-brand-view.js")),
  brands: pane(() => import("../brand/brand-profiles.js")),
  showcase: pane(() => import("../showcase/showcase-settings.js"), { needsConfig: true }),
  dnaGit: pane(() => import("../showcase/dna-git-sync.js")),
  docs: pane(() => import("../knowledge/docs-corpus-view.js")),
  integrations: pane(() => import("../connections/integrations.js"), { needsConfig: true }),
  timeTracking: pane(() => import("../connections/time-tracking.js")),
  about: pane(() => import("../about/about-version.js")),
  claudeCli: pane(() => import("../machine/claude-cli.js")),
  changelog: pane(() => import("../about/changelog-view.js")),
};
