/*
 * Works out from the configuration and the number of projects which setup steps are done, and
 * where in the settings to do the others. It checks only whether values are filled in, not whether
 * a connection works.
 */
import type { SettingsPath } from "../../../common/settings-paths.js";
import type { ConfigView } from "../dialog/panes.js";

export interface FirstStep {
  /**
   * Identifies the step in the list. The checklist also compares it with "cloud".
   */
  key: string;
  label: string;
  /** The settings tab in which the user completes this step. */
  path: SettingsPath;
  isDone: boolean;
}

/**
 * A value of nothing but spaces counts as empty, and so does anything that isn't a string.
 */
const isFilled = (value: unknown) => typeof value === "string" && value.trim() !== "";

/**
 * The steps are displayed in the order in which they are returned.
 */
export function firstSteps(config: ConfigView, projectCount: number): FirstStep[] {
  const { cloud, mintedTokens, teamworkSiteUrl, teamworkApiKey, claudeBaseDir } = config;
  return [
    {
      key: "cloud",
      label: "Connect Voxbury sync",
      path: { section: "connections", tab: "voxbury" },
      isDone: cloud?.enabled === true && isFilled(cloud.workersUrl) && mintedTokens.brain,
    },
    {
      key: "teamwork",
      label: "Connect Teamwork",
      path: { section: "connections", tab: "integrations" },
      isDone: isFilled(teamworkSiteUrl) && isFilled(teamworkApiKey),
    },
    { key: "projects", label: "Add a project", path: { section: "projects" }, isDone: projectCount > 0 },
    {
      key: "claudeCli",
      label: "Set the Claude base directory",
      path: { section: "you", tab: "machine" },
      isDone: isFilled(claudeBaseDir),
    },
  ];
}
