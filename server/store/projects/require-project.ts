import type { ProjectMeta } from "../../../common/records/project.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { StoreContext } from "../context.js";
import { findDamage } from "./project-metas.js";

type Context = Pick<StoreContext, "registry">;

/** Returns the project with this slug or id. Throws if there is none. */
export async function requireProject({ registry }: Context, key: string): Promise<ProjectMeta> {
  const project = await registry.get(key);
  if (!project) throw await whyMissing(key);
  return project;
}

export async function requireProjectWithSlug(
  ctx: Context,
  key: string,
): Promise<{ slug: string; project: ProjectMeta }> {
  const slug = await ctx.registry.resolveSlug(key);
  const project = slug === null ? null : await ctx.registry.get(slug);
  if (slug === null || !project) throw await whyMissing(key);
  return { slug, project };
}

async function whyMissing(key: string): Promise<RpcError> {
  const damage = await findDamage(key).catch(() => null);
  return damage ? new RpcError("INTERNAL_SERVER_ERROR", damage.sentence) : unknownProject(key);
}

export function unknownProject(key: string): RpcError {
  return new RpcError("NOT_FOUND", `Project "${key}" not found`);
}
