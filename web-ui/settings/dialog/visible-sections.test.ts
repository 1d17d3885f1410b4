/*
 * Checks which section a key leads to, and which of a section's tabs are visible with which
 * rights. The tests use the real section records, so renaming a section or tab there means
 * changing the expectations here.
 */
import { expect, it } from "vitest";
import {
  hiddenSettingsSections,
  legacySettingsTabs,
  settingsSectionForKey,
  settingsSections,
} from "./sections.js";
import { sectionToOpen, visibleTabs } from "./visible-sections.js";

// Every plain object inherits a property named "constructor", so a lookup in an object literal
// would find something for it. It must end at the default section, as any unknown key does.
it.each([
  ["teamwork", "connections"],
  ["general", "you"],
  ["claudeCli", "about"],
  ["projects", "projects"],
  ["unheard of", "you"],
  ["constructor", "you"],
  [undefined, "you"],
])("%s belongs to the section %s", (key, section) => expect(settingsSectionForKey(key)).toBe(section));

it("leads every key to a section that exists", () => {
  const sections = [...settingsSections, ...hiddenSettingsSections].map(({ key }) => key);
  for (const section of legacySettingsTabs.values()) expect(sections).toContain(section);
});

it.each([
  ["templates", "work"],
  ["projects", "projects"],
  ["gettingStarted", "gettingStarted"],
])("the key %s opens the section %s", (key, section) => expect(sectionToOpen(key)?.key).toBe(section));

it.each([
  ["nobody special", false, false, ["brainProjects"]],
  ["somebody with client brains", true, false, ["brainProjects", "clientBrains"]],
  ["an admin", false, true, ["brainProjects", "brainLog"]],
])("shows the brain's tabs to %s", (_, hasClientBrains, isBrainAdmin, keys) => {
  const brain = settingsSections.find(({ key }) => key === "brain");
  // If the section is missing, tabs is undefined and the comparison fails instead of being
  // skipped.
  const tabs = brain && visibleTabs(brain, { hasClientBrains, isBrainAdmin });
  expect(tabs?.map(({ key }) => key)).toEqual(keys);
});
