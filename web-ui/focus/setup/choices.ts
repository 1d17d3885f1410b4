import { selectableModels } from "../../../common/claude-models.js";
import type { FocusEffort, FocusMcpServer } from "../../../common/records/focus-session.js";

interface Choice {
  value: string;
  label: string;
}

const modelChoices: readonly Choice[] = selectableModels.map(({ value, label }) => ({ value, label }));

const familyChoices: readonly Choice[] = [
  { value: "", label: "Each agent's own, else the session's" },
  { value: "haiku", label: "Haiku (latest)" },
  { value: "sonnet", label: "Sonnet (latest)" },
  { value: "opus", label: "Opus (latest)" },
];

/** Adds the stored model if the list doesn't contain it. */
function withStored(choices: readonly Choice[], stored: string): readonly Choice[] {
  const isListed = choices.some(({ value }) => value === stored);
  return isListed ? choices : [...choices, { value: stored, label: stored }];
}

export function modelChoicesWith(stored: string): readonly Choice[] {
  return withStored(modelChoices, stored);
}

export function subagentModelChoices(stored = ""): readonly Choice[] {
  const families = new Set(familyChoices.map(({ value }) => value));
  const others = modelChoices.filter(({ value }) => !families.has(value));
  return withStored([...familyChoices, ...others], stored);
}

export const efforts: readonly FocusEffort[] = ["low", "medium", "high", "xhigh", "max"];

/** Returns the effort that the user chose. Null for the user's global setting. */
export function effortOf(choice: string): FocusEffort | null {
  return efforts.find((effort) => effort === choice) ?? null;
}

export interface TypedMcpServer {
  name: string;
  transport: FocusMcpServer["transport"];
  /** A command with its arguments, or a URL. */
  target: string;
}

/** Returns the server that the user has typed. Null if something is missing, or if the name is taken. */
export function customMcpServer(
  typed: TypedMcpServer,
  stored: readonly FocusMcpServer[],
): FocusMcpServer | null {
  const name = typed.name.trim();
  const target = typed.target.trim();
  if (!name || !target || stored.some((server) => server.name === name)) return null;
  const common = { name, env: {}, headers: {} };
  if (typed.transport === "http") return { ...common, transport: "http", url: target, args: [] };
  const [command, ...args] = target.split(/\s+/);
  return { ...common, transport: "stdio", command, args };
}

export function mcpServerText({ name, transport, url, command, args }: FocusMcpServer): string {
  const target = transport === "http" ? url : [command, ...args].join(" ").trim();
  return `${name} · ${target ?? ""}`;
}
