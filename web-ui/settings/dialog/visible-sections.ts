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

/** Returns the tabs that have at least one pane and that the user may see. */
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
 * Returns the section for a current or former key. If that one can't be shown, returns the first section that can. For
 * the first steps, returns null instead, because the user hasn't asked to see the settings.
 */
export function sectionToOpen(key: string | undefined, hasPane: HasPane): SettingsSectionRecord | null {
  const wanted = settingsSectionForKey(key);
  const shown = [...settingsSections, ...hiddenSettingsSections].filter(canShow(hasPane));
  const section = shown.find((other) => other.key === wanted);
  return section ?? (wanted === "gettingStarted" ? null : (shown[0] ?? null));
}
