import { mergeCardDefaults } from "../../../common/card-defaults.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { usualBase } from "../../shell/cards/usual-base.js";
import type { RunOptions, TaskForm } from "./form-state.js";

/** What the server tells about the project and the user's habits; a part is missing until it has answered. */
export interface Answers {
  config?: Partial<Pick<RpcOutputs["config"]["get"], "cardDefaults" | "defaultAgent">>;
  project?: Pick<RpcOutputs["project"]["get"], "cardDefaults" | "context7Keywords">;
  branches?: { current: string; branches: readonly { name: string }[] };
  shape?: Pick<RpcOutputs["project"]["repoShape"], "withoutWorktrees">;
  skills?: readonly { id: string }[];
  mcps?: readonly { name: string }[];
  agents?: readonly { id: string }[];
}

/** What a new card gets where nothing was chosen. */
export interface ResolvedForm {
  agent: string;
  options: RunOptions;
  /** Empty as long as no branch is known. */
  baseBranch: string;
  skills: readonly string[];
  mcps: readonly string[];
}

/** What a card gets of them while nobody has chosen its skills. */
export const TASK_SKILLS: readonly string[] = [
  "superpowers:brainstorming",
  "superpowers:writing-plans",
  "superpowers:test-driven-development",
  "superpowers:systematic-debugging",
  "superpowers:verification-before-completion",
];

/** The form as it shows and is sent: the user's choices over the defaults of the project, the machine and the program. */
export function resolveForm(form: TaskForm, answers: Answers): ResolvedForm {
  const { project, config, branches, shape } = answers;
  const defaults = mergeCardDefaults(project?.cardDefaults, config?.cardDefaults);
  const { baseRef: _base, skerrow: _, ...options } = defaults;
  const isListed = (id: string) => answers.skills?.some((skill) => skill.id === id);
  const agent = form.agent ?? usualAgent(answers);
  // The usual model is one of Claude's.
  const model = agent === "claude" ? options.model : "";
  return {
    agent,
    options: { ...options, model, ...form.options, ...(shape?.withoutWorktrees && { isolation: "direct" }) },
    baseBranch: form.baseBranch || usualBase(project?.cardDefaults, config?.cardDefaults, branches),
    // A template may have named its skills before there was a list.
    skills: form.skills?.filter((id) => isListed(id) ?? true) ?? TASK_SKILLS.filter(isListed),
    mcps: form.mcps ?? docServers(answers),
  };
}

/** The settings may name one that nobody knows. */
export function usualAgent({ config, agents }: Pick<Answers, "config" | "agents">): string {
  return agents?.find(({ id }) => id === config?.defaultAgent)?.id ?? "claude";
}

/** A project that names its libraries wants their documentation looked up. */
export function docServers({ project, mcps = [] }: Answers): string[] {
  if (!project?.context7Keywords?.some((keyword) => keyword.trim())) return [];
  return mcps.map(({ name }) => name).filter((name) => name.toLowerCase().includes("context7"));
}
