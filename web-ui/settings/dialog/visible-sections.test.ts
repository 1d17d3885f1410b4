import { describe, expect, it } from "vitest";
import {
  type BodyKey,
  hiddenSettingsSections,
  legacySettingsTabs,
  settingsSectionForKey,
  settingsSections,
} from "./sections.js";
import { sectionToOpen, visibleSections, visibleTabs } from "./visible-sections.js";

const all = () => true;
const only =
  (...keys: BodyKey[]) =>
  (key: BodyKey) =>
    keys.includes(key);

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

describe("while panes are missing", () => {
  const hasPane = only("theme", "templates", "timeTracking", "projects");

  it("hides their tabs and sections", () => {
    expect(visibleSections(hasPane).map(({ key }) => key)).toEqual(["you", "work", "connections"]);
  });

  it.each([
    ["templates", "work"],
    ["brain", "you"],
    ["projects", "projects"],
    ["gettingStarted", undefined],
  ])("the key %s opens the section %s", (key, section) =>
    expect(sectionToOpen(key, hasPane)?.key).toBe(section),
  );

  it("opens the first steps if their pane exists", () => {
    expect(sectionToOpen("gettingStarted", all)?.key).toBe("gettingStarted");
  });
});

it.each([
  ["nobody special", false, false, ["brainProjects"]],
  ["somebody with client brains", true, false, ["brainProjects", "clientBrains"]],
  ["an admin", false, true, ["brainProjects", "brainLog"]],
])("shows the brain's tabs to %s", (_, hasClientBrains, isBrainAdmin, keys) => {
  const brain = settingsSections.find(({ key }) => key === "brain");
  const tabs = brain && visibleTabs(brain, all, { hasClientBrains, isBrainAdmin });
  expect(tabs?.map(({ key }) => key)).toEqual(keys);
});
