import type { ConfigView } from "../dialog/panes.js";

export interface FirstStep {
  key: string;
  label: string;
  /** Which part of the settings it is done in. */
  section: string;
  isDone: boolean;
}

const isFilled = (value: unknown) => typeof value === "string" && value.trim() !== "";

export function firstSteps(config: ConfigView, projectCount: number): FirstStep[] {
  const { cloud, mintedTokens, teamworkSiteUrl, teamworkApiKey, claudeBaseDir } = config;
  return [
    {
      key: "cloud",
      label: "Connect Voxbury sync",
      section: "cloud",
      isDone: cloud?.enabled === true && isFilled(cloud.workersUrl) && mintedTokens.brain,
    },
    {
      key: "teamwork",
      label: "Connect Teamwork",
      section: "integrations",
      isDone: isFilled(teamworkSiteUrl) && isFilled(teamworkApiKey),
    },
    { key: "projects", label: "Add a project", section: "projects", isDone: projectCount > 0 },
    {
      key: "claudeCli",
      label: "Set the Claude base directory",
      section: "general",
      isDone: isFilled(claudeBaseDir),
    },
  ];
}
