import type { ProjectMeta, ProjectSlug } from "../../../common/records/project.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { StoreContext } from "../context.js";
import { findDamage } from "./project-metas.js";

type Context = Pick<StoreContext, "registry">;

/** Returns the project. Throws if there is none, or if its file is damaged. */
export async function requireProject({ registry }: Context, slug: ProjectSlug): Promise<ProjectMeta> {
  const project = await registry.get(slug);
  if (!project) throw await whyMissing(slug);
  return project;
}

async function whyMissing(slug: string): Promise<RpcError> {
  const damage = await findDamage(slug).catch(() => null);
  return damage ? new RpcError("INTERNAL_SERVER_ERROR", damage.sentence) : unknownProject(slug);
}

export function unknownProject(slug: string): RpcError {
  return new RpcError("NOT_FOUND", `Project "${slug}" not found`);
}
