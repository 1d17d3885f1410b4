/*
 * Answers requests about projects: listing them, looking them up, renaming them, changing their
 * metadata, reading their history and proposing keywords for their docs. The functions keep no
 * state of their own and work on the registry and the task history. They treat an unknown slug
 * differently: getProject and suggestDocKeywords fail through requireProject, localStatus returns
 * it as a normal answer, and the two that change a project pass the registry's errors through
 * asBadRequest.
 */
import type { ProjectMeta } from "../../../common/records/project.js";
import { type TeamworkFlags, teamworkFlags } from "../../../common/teamwork-flags.js";
import { DocsCloudClient } from "../../cloud/docs/docs-cloud-client.js";
import { isUnlisted } from "../../store/board/last-board.js";
import type { ProjectMetaPatch, ProjectWithSlug } from "../../store/projects/project-registry.js";
import { requireProject } from "../../store/projects/require-project.js";
import { getHistory, type TaskHistoryEntry } from "../../store/projects/task-history.js";
import type { ServerContext } from "../context.js";
import { asBadRequest } from "./as-bad-request.js";
import { type DocKeywordProposal, proposeDocKeywords } from "./doc-keywords/propose-doc-keywords.js";

type Context = Pick<ServerContext, "registry">;

/** `isUnlisted` means that the team cloud no longer has the project, and its board is read-only. */
export async function listProjects({
  registry,
}: Context): Promise<(ProjectWithSlug & { isUnlisted?: boolean })[]> {
  const projects = await registry.listWithSlugs();
  // The flag is only added when it applies, so for other projects the field is absent rather than
  // false.
  return projects.map((project) => (isUnlisted(project.slug) ? { ...project, isUnlisted: true } : project));
}

export async function getProject(
  ctx: Context,
  { slug }: { slug: string },
): Promise<ProjectWithSlug & { teamworkFlags: TeamworkFlags }> {
  const project = await requireProject(ctx, slug);
  return { ...project, slug, teamworkFlags: teamworkFlags(project) };
}

export type LocalStatus =
  { registered: false } | { registered: true; id: string; repoPath: string; browseOnly: boolean };

/** Checks whether a project of the team is on this machine. */
export async function localStatus({ registry }: Context, { slug }: { slug: string }): Promise<LocalStatus> {
  const project = await registry.get(slug);
  if (!project) return { registered: false };
  const { id, repoPath } = project;
  return { registered: true, id, repoPath, browseOnly: repoPath === "" };
}

export function renameProject(
  { registry }: Context,
  { slug, name }: { slug: string; name: string },
): Promise<ProjectMeta> {
  return asBadRequest("Failed to rename project", () => registry.rename(slug, name));
}

/**
 * `began` is split off from the patch, so it reaches the registry as the state the edit started
 * from and not as metadata to store.
 */
export function updateProjectMeta(
  { registry }: Context,
  { slug, began, ...patch }: { slug: string; began?: object | undefined } & ProjectMetaPatch,
): Promise<ProjectMeta> {
  return asBadRequest("Failed to update project metadata", async () => {
    const updated = await registry.updateMeta(slug, patch, began);
    // Reads the project again after the update, and falls back to the update's own result if the
    // project is gone by then.
    return (await registry.get(slug)) ?? updated;
  });
}

/** Returns what happened to the project's cards, newest first. */
export async function projectHistory({ slug }: { slug: string }): Promise<TaskHistoryEntry[]> {
  return getHistory(slug);
}

export async function suggestDocKeywords(
  ctx: Pick<ServerContext, "registry" | "getCloudConfig">,
  { slug }: { slug: string },
): Promise<DocKeywordProposal[]> {
  const { repoPath, context7Keywords = [] } = await requireProject(ctx, slug);
  const cloud = ctx.getCloudConfig();
  const docs = cloud && new DocsCloudClient(cloud);
  // True means that the docs service has candidates for the name, false that it answered without
  // any. Null means unknown: there is no cloud configuration, or the request failed.
  return proposeDocKeywords(repoPath, context7Keywords, async (name) => {
    const answer = await docs?.resolve(name).catch(() => null);
    return answer ? (answer.candidates ?? []).length > 0 : null;
  });
}
