import { suggestRepos as askForRepos, type RepoSuggestion } from "../../agents/agent/suggest-repos.js";
import { worktreeObstacle } from "../../agents/git/repo-shape.js";
import { type BranchListing, repoBranches, repoShape } from "../../agents/merging/multi-repo.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireProject } from "../../store/projects/require-project.js";
import type { ServerContext } from "../context.js";

type Context = Pick<ServerContext, "registry">;

export interface ProjectShape {
  kind: "none" | "single" | "multi";
  /** The repositories directly in the project's folder, if the folder isn't a repository itself. */
  repos: string[];
  branches: Record<string, BranchListing>;
  /** The branch that cards start from in each repository, if the user has chosen one. */
  defaults: Record<string, string>;
  /** Why cards can only work in the project's own folder, and not in worktrees. */
  withoutWorktrees?: string;
}

export async function projectShape({ registry }: Context, { slug }: { slug: string }): Promise<ProjectShape> {
  const project = await registry.get(slug);
  const shape = await repoShape(project?.repoPath);
  if (!project || shape.kind !== "multi") {
    // Ignore a failure of git here, because the user gets the reason when a card starts.
    const obstacle = project?.repoPath ? await worktreeObstacle(project.repoPath).catch(() => null) : null;
    const none = { repos: [], branches: {}, defaults: {} };
    return { kind: shape.kind, ...none, ...(obstacle && { withoutWorktrees: obstacle }) };
  }
  const branches = await repoBranches(project.repoPath, shape.repos);
  return { kind: "multi", repos: shape.repos, branches, defaults: project.repoBaseRefs ?? {} };
}

type BaseRefs = Record<string, string>;

export async function setRepoBaseRefs(
  ctx: Context,
  { slug, repoBaseRefs, began }: { slug: string; repoBaseRefs: BaseRefs; began?: BaseRefs | undefined },
): Promise<{ repoBaseRefs: Record<string, string> }> {
  await requireProject(ctx, slug);
  const trimmed = Object.entries(repoBaseRefs).map(([repo, ref]) => [repo, ref.trim()]);
  const cleaned = Object.fromEntries(trimmed.filter(([, ref]) => ref !== ""));
  await ctx.registry.setRepoBaseRefs(slug, cleaned, began);
  return { repoBaseRefs: cleaned };
}

export async function suggestRepos(
  { registry }: Context,
  { slug, prompt }: { slug: string; prompt: string },
): Promise<RepoSuggestion> {
  const project = await registry.get(slug);
  if (!project) throw new RpcError("NOT_FOUND", "Project not found");
  const shape = await repoShape(project.repoPath);
  if (shape.kind !== "multi") return { repos: [], reasoning: "This project is a single repository." };
  return askForRepos(project.repoPath, shape.repos, prompt);
}
