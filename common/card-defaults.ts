import type { Effort, Isolation } from "./records/board.js";

/** The settings of a new card, with a value for every field. */
export interface CompleteCardDefaults {
  /** The branch that the card's work starts from. Empty for the one that is checked out in the repository. */
  baseRef: string;
  /** Empty to start the agent without a model flag. */
  model: string;
  effort: string;
  isolation: string;
  autoReview: boolean;
  autoCommit: boolean;
  planMode: boolean;
  skipPermissions: boolean;
  /** Belongs to a retired tool. Still stored, but shown nowhere. */
  skerrow: boolean;
}

export const builtinCardDefaults: Readonly<CompleteCardDefaults> = {
  baseRef: "",
  model: "claude-opus-5-5",
  effort: "high",
  isolation: "worktree",
  autoReview: true,
  autoCommit: true,
  planMode: true,
  skipPermissions: true,
  skerrow: false,
};

type Stored = Partial<CompleteCardDefaults> | null | undefined;

/** Takes each field from the project, else from this machine's settings, else from the built-in defaults. */
export function mergeCardDefaults(project: Stored, global: Stored): CompleteCardDefaults {
  const choice = <Key extends keyof CompleteCardDefaults>(key: Key): CompleteCardDefaults[Key] =>
    project?.[key] ?? global?.[key] ?? builtinCardDefaults[key];
  return {
    baseRef: choice("baseRef"),
    model: choice("model"),
    effort: choice("effort"),
    isolation: choice("isolation"),
    autoReview: choice("autoReview"),
    autoCommit: choice("autoCommit"),
    planMode: choice("planMode"),
    skipPermissions: choice("skipPermissions"),
    skerrow: choice("skerrow"),
  };
}

export const effortChoices: readonly { value: Effort; label: string }[] = [
  { value: "high", label: "High (default)" },
  { value: "auto", label: "Auto" },
  { value: "max", label: "Max" },
  { value: "medium", label: "Medium" },
  { value: "low", label: "Low" },
];

export const isolationChoices: readonly { value: Isolation; label: string }[] = [
  { value: "worktree", label: "Worktree (isolated, default)" },
  { value: "direct", label: "Direct (runs in main repo)" },
];

/** Comes before the prompt of a card that starts in plan mode. */
export const planModePrefix =
  "Plan first before implementing. Think through the approach step by step, then execute.\n\n";

/** Removes `planModePrefix`, so that only the user's own text is left. */
export function withoutPlanMode(prompt: string): string {
  return prompt.startsWith(planModePrefix) ? prompt.slice(planModePrefix.length) : prompt;
}
