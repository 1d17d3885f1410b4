import type { ProjectMeta } from "../../../common/records/project.js";
import { RpcError } from "../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { ServerContext } from "../context.js";

type Context = Pick<ServerContext, "registry">;

/** The project behind a slug or an id. */
export async function findProject({ registry }: Context, slug: string): Promise<ProjectMeta> {
  const project = await registry.get(slug);
  if (!project) throw projectNotFound(slug);
  return project;
}

export async function findProjectWithSlug(
  ctx: Context,
  key: string,
): Promise<{ slug: string; project: ProjectMeta }> {
  const slug = await ctx.registry.resolveSlug(key);
  const project = slug === null ? null : await ctx.registry.get(slug);
  if (slug === null || !project) throw projectNotFound(key);
  return { slug, project };
}

export function projectNotFound(key: string): RpcError {
  return new RpcError("NOT_FOUND", `Project "${key}" not found`);
}

/** Tells what a store or git refuses as a fault of the request, in its own words. */
export async function asBadRequest<T>(otherwise: string, task: () => Promise<T>): Promise<T> {
  try {
    return await task();
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    throw new RpcError("BAD_REQUEST", (error instanceof Error && error.message) || otherwise);
  }
}
