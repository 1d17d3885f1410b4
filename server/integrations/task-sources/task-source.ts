/*
 * Works out where a project's tasks come from and reads them, for Teamwork as well as for the
 * repository providers. The source is a plain string that taskSourceOf resolves and that callers
 * then hand to listTasks or fetchTask, where Teamwork branches off from the other providers. Those
 * two don't look at the integration's switch, so requireEnabled has to run before them.
 */
import { isIntegrationEnabled } from "../../../common/integrations.js";
import type { LinkedTask } from "../../../common/records/board.js";
import type { AgentsContext, SourceTask } from "../../agents/context.js";
import { detectRemote } from "../../agents/git/detect-remote.js";
import {
  fetchTeamworkTask,
  listTeamworkTasks,
  projectTaskSource,
} from "../../agents/session/context-files/task-sources.js";
import { RpcError } from "../../lib/rpc-error.js";
import { type IssueListing, listIssues } from "./list-issues.js";

export type TaskProvider = LinkedTask["provider"];

export function requireEnabled({ config }: Pick<AgentsContext, "config">, provider: TaskProvider): void {
  if (isIntegrationEnabled(config, provider)) return;
  throw new RpcError(
    "PRECONDITION_FAILED",
    `The ${provider} integration is turned off. Enable it in Settings → Connections → Integrations.`,
  );
}

/**
 * Returns where a project's tasks come from: the source that the user chose, or else the repository that its folder was
 * cloned from. Null if there is none.
 */
export async function taskSourceOf(
  { registry }: Pick<AgentsContext, "registry">,
  slug: string,
  provider: TaskProvider,
): Promise<string | null> {
  const project = await registry.get(slug);
  if (!project) return null;
  const chosen = projectTaskSource(project, provider);
  // A chosen source wins over the remote. Teamwork has no repository to fall back on, and without
  // a folder there is nothing to detect.
  if (chosen || provider === "teamwork" || !project.repoPath) return chosen;
  const remote = await detectRemote(project.repoPath);
  // The remote counts only for its own provider: a folder cloned from GitHub gives null when
  // GitLab is asked for.
  return remote?.provider === provider ? remote.repo : null;
}

export async function requireSource(
  ctx: Pick<AgentsContext, "registry">,
  slug: string,
  provider: TaskProvider,
): Promise<string> {
  const source = await taskSourceOf(ctx, slug, provider);
  if (source) return source;
  throw new RpcError("PRECONDITION_FAILED", "No source associated with this project.");
}

type SourceContext = Pick<AgentsContext, "teamwork" | "taskSources">;

export async function listTasks(
  ctx: SourceContext,
  provider: TaskProvider,
  source: string,
): Promise<IssueListing> {
  if (provider !== "teamwork") return listIssues(provider, source);
  const tasks = await listTeamworkTasks(ctx, source);
  // Copies just these fields and adds the provider, which Teamwork's own tasks have to be labelled
  // with here. If the read fails, the rejection reaches the caller.
  return { available: true, tasks: tasks.map(({ id, title, url }) => ({ provider, id, title, url })) };
}

/** Returns a task with its comments and images. Null if there is none. */
export function fetchTask(
  ctx: SourceContext,
  provider: TaskProvider,
  source: string,
  id: string,
): Promise<SourceTask | null> {
  // Teamwork finds a task by its id alone, so the source matters only to the other providers.
  return provider === "teamwork" ? fetchTeamworkTask(ctx, id) : ctx.taskSources.getTask(provider, source, id);
}
