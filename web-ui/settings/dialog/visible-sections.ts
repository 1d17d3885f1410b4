import {
  type BodyKey,
  hiddenSettingsSections,
  type SettingsSectionRecord,
  type SettingsTab,
  settingsSectionForKey,
  settingsSections,
} from "./sections.js";

export interface SettingsRights {
  hasClientBrains: boolean;
  isBrainAdmin: boolean;
}

type HasPane = (key: BodyKey) => boolean;

/** A tab shows when something in it can be drawn and the user may see it. */
export function visibleTabs(
  { tabs }: SettingsSectionRecord,
  hasPane: HasPane,
  { hasClientBrains, isBrainAdmin }: SettingsRights,
): SettingsTab[] {
  return tabs.filter(
    ({ bodies, needsClientBrains, needsAdmin }) =>
      bodies.some(({ key }) => hasPane(key)) &&
      (!needsClientBrains || hasClientBrains) &&
      (!needsAdmin || isBrainAdmin),
  );
}

const canShow =
  (hasPane: HasPane) =>
  ({ tabs }: SettingsSectionRecord) =>
    tabs.some(({ bodies }) => bodies.some(({ key }) => hasPane(key)));

export function visibleSections(hasPane: HasPane): SettingsSectionRecord[] {
  return settingsSections.filter(canShow(hasPane));
}

/**
 * The section that a caller's key opens. Null for the first steps while there is no pane for them: nobody asked to see
 * the settings then. Every other key without a pane opens the first section.
 */
export function sectionToOpen(key: string | undefined, hasPane: HasPane): SettingsSectionRecord | null {
  const wanted = settingsSectionForKey(key);
  const shown = [...settingsSections, ...hiddenSettingsSections].filter(canShow(hasPane));
  const section = shown.find((other) => other.key === wanted);
  return section ?? (wanted === "gettingStarted" ? null : (shown[0] ?? null));
}
