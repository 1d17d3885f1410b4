import type { ProjectMeta } from "../../../common/records/project.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { StoreContext } from "../context.js";

type Context = Pick<StoreContext, "registry">;

/** The project behind a slug or an id, for a caller who can't do without. */
export async function requireProject({ registry }: Context, key: string): Promise<ProjectMeta> {
  const project = await registry.get(key);
  if (!project) throw unknownProject(key);
  return project;
}

export async function requireProjectWithSlug(
  ctx: Context,
  key: string,
): Promise<{ slug: string; project: ProjectMeta }> {
  const slug = await ctx.registry.resolveSlug(key);
  const project = slug === null ? null : await ctx.registry.get(slug);
  if (slug === null || !project) throw unknownProject(key);
  return { slug, project };
}

export function unknownProject(key: string): RpcError {
  return new RpcError("NOT_FOUND", `Project "${key}" not found`);
}
