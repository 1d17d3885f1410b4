import { quoteMarkedLines } from "../../../common/memory/marked-lines.js";
import type { LinkedTask } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { AgentsContext, SourceTask } from "../../agents/context.js";
import { detectRemote as detectRemoteOf } from "../../agents/git/detect-remote.js";
import { linkedTaskMarkdown } from "../../agents/session/context-files/linked-task.js";
import { enhanceTaskPrompt } from "../../agents/text-jobs/enhance-task-prompt.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { importState, linkedCardsOf } from "./import-state.js";
import type { IssueListing, ListedTask } from "./list-issues.js";
import { listRepos as listReposOf, type RepoListing } from "./list-repos.js";
import type { RepoProvider } from "./run-issue-tool.js";
import {
  fetchTask,
  listTasks,
  requireEnabled,
  requireSource,
  type TaskProvider,
  taskSourceOf,
} from "./task-source.js";

/** A task that can be imported. */
export interface OfferedTask extends ListedTask {
  /** "updated": the task has changed since its card was created. */
  state: "new" | "updated";
  linkedCardId?: string;
}

export interface TaskListing extends Omit<IssueListing, "tasks"> {
  tasks: OfferedTask[];
  /** Whether the user has to choose a source first, because the project has none yet. */
  needsSource?: boolean;
  source?: string;
  /** The source's name on the screen. */
  sourceName?: string;
  /** How many tasks are already on the board. */
  hiddenCount?: number;
}

export interface PreparedTask {
  title: string;
  enhancedPrompt: string;
  raw: string;
  url: string;
  imageCount: number;
  linkedTask: Pick<LinkedTask, "provider" | "id" | "url" | "title">;
}

interface SourceInput {
  slug: string;
  provider: TaskProvider;
}

/**
 * Returns the repository that a project's folder was cloned from. Null if there is none, or if it isn't on GitHub or
 * GitLab.
 */
export async function detectRemote(
  { registry }: Pick<AgentsContext, "registry">,
  { slug }: { slug: string },
): Promise<{ provider: RepoProvider; repo: string } | null> {
  const project = await registry.get(slug);
  return project?.repoPath ? detectRemoteOf(project.repoPath) : null;
}

/** Sets where the project's issues come from. Null means the repository that its folder was cloned from. */
export function setTaskSources(
  { registry }: Pick<AgentsContext, "registry">,
  {
    slug,
    ...sources
  }: { slug: string; githubRepo?: string | null | undefined; gitlabProject?: string | null | undefined },
): Promise<ProjectMeta> {
  return registry.updateMeta(slug, sources);
}

export async function listRepos(
  ctx: Pick<AgentsContext, "config">,
  { provider }: { provider: RepoProvider },
): Promise<RepoListing> {
  requireEnabled(ctx, provider);
  return listReposOf(provider);
}

/** Lists the tasks that aren't on the board yet, or have changed since their card was created. */
export async function listIssues(ctx: AgentsContext, { slug, provider }: SourceInput): Promise<TaskListing> {
  requireEnabled(ctx, provider);
  const source = await taskSourceOf(ctx, slug, provider);
  if (!source) {
    const where =
      provider === "teamwork"
        ? "Choose its task list in the project's settings, under Teamwork."
        : "Pick one to browse its issues.";
    const hint = `No ${provider} source is associated with this project. ${where}`;
    return { available: false, needsSource: true, tasks: [], hint };
  }
  const listing = await listTasks(ctx, provider, source);
  const linked = linkedCardsOf(await (await ctx.getBoardManager(slug)).getCards(), provider);
  const tasks = listing.tasks.flatMap((task): OfferedTask[] => {
    const { state, card } = importState(task, source, linked);
    return state === "imported" ? [] : [{ ...task, state, ...(card && { linkedCardId: card.cardId }) }];
  });
  const sourceName =
    (provider === "teamwork" && (await ctx.registry.get(slug))?.teamworkTasklistName) || source;
  return { ...listing, tasks, source, sourceName, hiddenCount: listing.tasks.length - tasks.length };
}

export async function getTask(
  ctx: AgentsContext,
  { slug, provider, id }: SourceInput & { id: string },
): Promise<SourceTask | null> {
  requireEnabled(ctx, provider);
  const source = await taskSourceOf(ctx, slug, provider);
  return source ? fetchTask(ctx, provider, source, id) : null;
}

/** Reads a task for a card that the user is about to create, and has an agent write a better prompt from it. */
export async function prepareLinkedTask(
  ctx: AgentsContext,
  { slug, provider, id }: SourceInput & { id: string },
): Promise<PreparedTask> {
  requireEnabled(ctx, provider);
  const task = await fetchTask(ctx, provider, await requireSource(ctx, slug, provider), id);
  if (!task) throw new RpcError("NOT_FOUND", "Could not fetch that task.");
  const { title, url, images = [] } = task;
  const raw = linkedTaskMarkdown(task);
  const projectName = (await ctx.registry.get(slug))?.name;
  const { enhancedPrompt } = await enhanceTaskPrompt({ rawPrompt: raw, title, projectName }).catch(
    (error) => {
      throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
    },
  );
  return {
    title,
    enhancedPrompt: quoteMarkedLines(enhancedPrompt, raw),
    raw,
    url,
    imageCount: images.length,
    linkedTask: { provider, id: task.id, url, title },
  };
}
