import { KeyedQueue } from "../../../lib/keyed-queue.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { typedFolder } from "../../../lib/typed-folder.js";
import { requireProject } from "../../../store/projects/require-project.js";
import type { ServerContext } from "../../context.js";
import { asBadRequest } from "../as-bad-request.js";
import { initSiteWorkRepo } from "./init-site-work-repo.js";

type Context = Pick<ServerContext, "registry" | "evictBoardManager">;

interface SiteWorkInput {
  slug: string;
  folder: string;
  siteUrl: string;
  loginUrl: string;
}

const queue = new KeyedQueue();

/** Creates a folder in which agents can work on the site of a project without code. */
export function startSiteWork(
  ctx: Context,
  input: SiteWorkInput,
): Promise<{ slug: string; repoPath: string }> {
  // Run one request at a time. If two used the same folder, the one that fails would delete the other's files.
  return queue.run("", () => prepare(ctx, input));
}

async function prepare(ctx: Context, { slug, folder, siteUrl, loginUrl }: SiteWorkInput) {
  const { name, repoPath } = await requireProject(ctx, slug);
  if (repoPath) throw new RpcError("CONFLICT", `${name} already has a folder: ${repoPath}`);
  const target = typedFolder(folder);
  const owner = (await ctx.registry.list()).find((other) => other.repoPath === target);
  if (owner) throw new RpcError("CONFLICT", `${target} is already the folder of ${owner.name}`);
  await asBadRequest("Failed to prepare the folder", () =>
    initSiteWorkRepo(target, { name, siteUrl, loginUrl }),
  );
  await ctx.registry.setRepoPath(slug, target);
  await ctx.evictBoardManager(slug);
  return { slug, repoPath: target };
}
