/*
 * Narrows the settings down to what can be shown: the tabs of a section that a user's rights
 * allow, and the one section that a key leads to.
 */
import {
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

export function visibleTabs(
  { tabs }: SettingsSectionRecord,
  { hasClientBrains, isBrainAdmin }: SettingsRights,
): SettingsTab[] {
  // A tab with neither flag is visible to everybody, and a tab with both would need both rights.
  return tabs.filter(
    ({ needsClientBrains, needsAdmin }) =>
      (!needsClientBrains || hasClientBrains) && (!needsAdmin || isBrainAdmin),
  );
}

/** Returns the section for a current or former key. */
export function sectionToOpen(key: string | undefined): SettingsSectionRecord | undefined {
  const wanted = settingsSectionForKey(key);
  return [...settingsSections, ...hiddenSettingsSections].find((section) => section.key === wanted);
}
