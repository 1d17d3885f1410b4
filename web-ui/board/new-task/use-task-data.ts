import { skipToken } from "@tanstack/react-query";
import { isCloudEnabled } from "../../../common/cloud-enabled.js";
import { normalizeTemplate, type TaskTemplate } from "../../../common/task-template.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { usualAgent } from "./resolve-form.js";
import { mergeTemplateLists, type ScopedTemplate } from "./templates.js";

const SHAPE_FRESH_MS = 60_000;
const MODELS_FRESH_MS = 60_000;
const SKILLS_FRESH_MS = 300_000;

const NO_TEMPLATES: readonly TaskTemplate[] = [];

/**
 * Returns whether the project has several repositories. Call this before the form opens, so that it opens with the
 * right fields.
 */
export function useIsMultiRepo(slug: string): boolean {
  return rpc.project.repoShape.useQuery({ slug }, { staleTime: SHAPE_FRESH_MS }).data?.kind === "multi";
}

/**
 * Returns what is known about the project's repositories. While worktrees aren't possible, reads this again when the
 * window gets the focus, because the user may be setting up git in another window.
 */
function useShape(slug: string) {
  const isWithoutWorktrees = (query: { state: { data?: RpcOutputs["project"]["repoShape"] | undefined } }) =>
    query.state.data?.withoutWorktrees !== undefined;
  return rpc.project.repoShape.useQuery(
    { slug },
    {
      staleTime: (query) => (isWithoutWorktrees(query) ? 0 : SHAPE_FRESH_MS),
      refetchOnWindowFocus: isWithoutWorktrees,
    },
  );
}

/** Returns everything that the open form needs from the server. */
export function useTaskData(slug: string, chosenAgent: string | null) {
  const config = rpc.config.get.useQuery();
  const project = rpc.project.get.useQuery({ slug });
  const branches = rpc.project.branches.useQuery({ slug });
  const shape = useShape(slug);
  const skills = rpc.board.listAvailableSkills.useQuery({ slug }, { staleTime: SKILLS_FRESH_MS });
  const mcps = rpc.board.listAvailableMcps.useQuery({ slug });
  const commands = rpc.board.listAvailableCommands.useQuery({ slug });
  const agents = rpc.agents.list.useQuery();
  const agent = chosenAgent ?? usualAgent({ config: config.data, agents: agents.data });
  const models = rpc.agents.models.useQuery(agent === "claude" ? skipToken : { id: agent }, {
    staleTime: MODELS_FRESH_MS,
  });
  const teamwork = rpc.teamwork.isConfigured.useQuery();
  const configFailure = useReadFailure(config);
  const projectFailure = useReadFailure(project);
  return {
    answers: {
      config: config.data,
      project: project.data,
      branches: branches.data,
      shape: shape.data,
      skills: skills.data,
      mcps: mcps.data,
      agents: agents.data,
    },
    failure: configFailure ?? projectFailure,
    project: project.data,
    branches: branches.data?.branches ?? [],
    skills,
    mcps,
    commands,
    agents: agents.data ?? [],
    models: { list: models.data?.models ?? [], isLoading: agent !== "claude" && models.isPending },
    hasTeamwork: teamwork.data?.configured === true,
    templates: useTemplates(config.data),
  };
}

export type TaskData = ReturnType<typeof useTaskData>;

function useTemplates(config: Parameters<typeof isCloudEnabled>[0]): ScopedTemplate[] {
  const isShared = isCloudEnabled(config);
  const team = rpc.teamTemplates.list.useQuery(isShared ? undefined : skipToken, { retry: false }).data;
  const builtin = rpc.config.getBuiltinTemplates.useQuery().data ?? NO_TEMPLATES;
  const personal = rpc.config.getTemplates.useQuery().data ?? NO_TEMPLATES;
  return mergeTemplateLists({
    team: isShared ? (team ?? []).map(normalizeTemplate) : null,
    builtin,
    personal,
  });
}
