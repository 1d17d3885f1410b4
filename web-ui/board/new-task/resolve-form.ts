import { mergeCardDefaults } from "../../../common/card-defaults.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { usualBase } from "../../shell/cards/usual-base.js";
import type { RunOptions, TaskForm } from "./form-state.js";

/** The server's data about the project and the user's defaults. A part is undefined until it has been read. */
export interface Answers {
  config?: Partial<Pick<RpcOutputs["config"]["get"], "cardDefaults" | "defaultAgent">>;
  project?: Pick<RpcOutputs["project"]["get"], "cardDefaults" | "context7Keywords">;
  branches?: { current: string; branches: readonly { name: string }[] };
  shape?: Pick<RpcOutputs["project"]["repoShape"], "withoutWorktrees">;
  skills?: readonly { id: string }[];
  mcps?: readonly { name: string }[];
  agents?: readonly { id: string }[];
}

/** The settings of a new card, with defaults for everything that the user hasn't chosen. */
export interface ResolvedForm {
  agent: string;
  options: RunOptions;
  /** Empty until the branches are known. */
  baseBranch: string;
  skills: readonly string[];
  mcps: readonly string[];
}

/** A new card gets these skills by default, as far as they are installed. */
export const TASK_SKILLS: readonly string[] = [
  "superpowers:brainstorming",
  "superpowers:writing-plans",
  "superpowers:test-driven-development",
  "superpowers:systematic-debugging",
  "superpowers:verification-before-completion",
];

/**
 * Returns the settings as they are shown and sent: the user's choices, then the defaults of the project, the machine
 * and the program.
 */
export function resolveForm(form: TaskForm, answers: Answers): ResolvedForm {
  const { project, config, branches, shape } = answers;
  const defaults = mergeCardDefaults(project?.cardDefaults, config?.cardDefaults);
  const { baseRef: _base, skerrow: _, ...options } = defaults;
  const isListed = (id: string) => answers.skills?.some((skill) => skill.id === id);
  const agent = form.agent ?? usualAgent(answers);
  // Other agents don't get the default model, because that is always one of Claude's.
  const model = agent === "claude" ? options.model : "";
  return {
    agent,
    options: { ...options, model, ...form.options, ...(shape?.withoutWorktrees && { isolation: "direct" }) },
    baseBranch: form.baseBranch || usualBase(project?.cardDefaults, config?.cardDefaults, branches),
    // Leaves out skills that the project doesn't have, because a template may have set its skills before the list was
    // read.
    skills: form.skills?.filter((id) => isListed(id) ?? true) ?? TASK_SKILLS.filter(isListed),
    mcps: form.mcps ?? docServers(answers),
  };
}

/** Returns the machine's default agent. Defaults to Claude if the settings name none or an unknown one. */
export function usualAgent({ config, agents }: Pick<Answers, "config" | "agents">): string {
  return agents?.find(({ id }) => id === config?.defaultAgent)?.id ?? "claude";
}

/** Returns the MCP servers that look up documentation, if the project names the libraries that it uses. */
export function docServers({ project, mcps = [] }: Answers): string[] {
  if (!project?.context7Keywords?.some((keyword) => keyword.trim())) return [];
  return mcps.map(({ name }) => name).filter((name) => name.toLowerCase().includes("context7"));
}
