export interface ModelOption {
  /** The value of the agent's `--model` flag. Empty to start the agent without the flag. */
  value: string;
  label: string;
  hint?: string;
  /** "latest" always uses the newest model of a family, "pinned" one version. */
  group: "latest" | "pinned";
}

const CLI_DEFAULT: ModelOption = { value: "", label: "CLI default (no --model flag)", group: "latest" };

const latest = (value: string, label: string, hint: string): ModelOption => ({
  value,
  label,
  hint: `Latest ${label} — ${hint}`,
  group: "latest",
});
const pinned = (value: string, label: string): ModelOption => ({ value, label, group: "pinned" });

export const selectableModels: readonly ModelOption[] = [
  latest("fable", "Fable", "for the toughest work"),
  latest("opus", "Opus", "for complex tasks"),
  latest("sonnet", "Sonnet", "efficient for everyday work"),
  latest("haiku", "Haiku", "fastest, for quick answers"),
  pinned("claude-fable-5-1", "Fable 5.1"),
  pinned("claude-fable-5", "Fable 5"),
  pinned("claude-opus-5-5", "Opus 5.5"),
  pinned("claude-opus-5", "Opus 5"),
  pinned("claude-opus-4-8", "Opus 4.8"),
  pinned("claude-opus-4-7", "Opus 4.7"),
  pinned("claude-opus-4-6", "Opus 4.6"),
  pinned("claude-opus-4-5", "Opus 4.5"),
  pinned("claude-sonnet-5-5", "Sonnet 5.5"),
  pinned("claude-sonnet-5", "Sonnet 5"),
  pinned("claude-sonnet-4-6", "Sonnet 4.6"),
  pinned("claude-sonnet-4-5", "Sonnet 4.5"),
  pinned("claude-haiku-5-5", "Haiku 5.5"),
  pinned("claude-haiku-4-5-20251001", "Haiku 4.5"),
];

export const claudeModelOptions: readonly ModelOption[] = [CLI_DEFAULT, ...selectableModels];

/** Returns a model's name for the screen. A model that isn't in the list, such as a local one, keeps its own name. */
export function modelLabel(model: string | null | undefined): string {
  return claudeModelOptions.find(({ value }) => value === (model ?? ""))?.label ?? model ?? "";
}
