import type { ProjectMeta } from "../../../../common/records/project.js";
import { normalizeRemoteUrl } from "../../../../common/repo-identity.js";
import { originUrlOf } from "../../../agents/git/repo-identity.js";
import { signatureOf } from "../../../lib/atomic-write.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { NOTHING } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { isRefusal } from "../../../store/cloud/cloud-error.js";
import { requireCloud } from "../../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../../store/context.js";
import { getProjectBoardPath } from "../../../store/paths.js";
import { findProject } from "../../../store/projects/project-metas.js";
import type { ServerContext } from "../../context.js";
import { backupCloudBoard } from "./backup-board.js";
import { type BoardMove, moveBoardToCloud, withMoveLock } from "./move-board.js";
import { isOtherProject } from "./other-project.js";
import { assertOfThisCloud, DESCRIBE_STATUS, reasonOf } from "./read-from-cloud.js";
import { listCloudProjects } from "./team-projects.js";

type Context = Pick<ServerContext, "registry" | "getCloudConfig" | "evictBoardManager">;

/** The statuses for "a project with this slug already exists". */
const PROJECT_EXISTS = [409, 422];

export interface ProjectSync extends BoardMove {
  slug: string;
}

interface SyncInput {
  slug: string;
  /**
   * Whether to merge the board with that of another project that has the same slug in the cloud. The user must have
   * agreed to that.
   */
  mergeBoards?: boolean;
}

/** Puts a project of this machine and its board into the team cloud. */
export async function syncToVoxbury(
  ctx: Context,
  { slug, mergeBoards = false }: SyncInput,
): Promise<ProjectSync> {
  const cloud = requireCloud(
    ctx,
    "Voxbury sync is off. Enable it in Settings → Connections → Voxbury first.",
  );
  const project = await ctx.registry.get(slug);
  if (!project) throw new RpcError("NOT_FOUND", "Project not found locally.");
  // Only check a project that is still synced, because one that has left another cloud can be moved to this one.
  if ((await findProject(slug))?.cloudSynced) assertOfThisCloud(project, cloud);
  if ((await signatureOf(getProjectBoardPath(slug))) === null) {
    throw new RpcError("NOT_FOUND", `Local board.json missing for ${slug}.`);
  }
  return withMoveLock(slug, async () => {
    try {
      // If the project is still synced, the cloud has lost it. Then send the board as this machine last read it there,
      // and not an older local one.
      if ((await ctx.registry.get(slug))?.cloudSynced) await backupCloudBoard(ctx, cloud, slug);
      const isNew = await createCloudProject(cloud, slug, project);
      if (!isNew && !mergeBoards) await assertSameProject(cloud, slug);
      return { slug, ...(await moveBoardToCloud(ctx, slug, cloud)) };
    } catch (error) {
      if (error instanceof RpcError && error.cause) throw error;
      return { slug, cardsCreated: 0, cardsAlreadyThere: 0, failures: [`${slug}: ${reasonOf(error)}`] };
    }
  });
}

async function assertSameProject(cloud: CloudAccess, slug: string): Promise<void> {
  if (!(await isOtherProject(cloud, slug))) return;
  const projects = await listCloudProjects(cloud, "Failed to fetch projects from Voxbury");
  const { name = slug, repo_url: repoUrl = null } = projects.find((other) => other.slug === slug) ?? {};
  throw new RpcError("CONFLICT", `Voxbury has another project "${name}" already.`, {
    type: "OTHER_PROJECT",
    name,
    repoUrl,
  });
}

/** Returns false if the cloud already has a project with this slug. */
export async function createCloudProject(
  cloud: CloudAccess,
  slug: string,
  { name, repoPath }: Pick<ProjectMeta, "name" | "repoPath">,
): Promise<boolean> {
  const repoUrl = repoPath ? await sharedOrigin(repoPath) : null;
  const request = { method: "POST", json: { slug, name, repoUrl }, explain: DESCRIBE_STATUS };
  try {
    await askCloud(cloud, "/api/projects", NOTHING, request);
    return true;
  } catch (error) {
    if (isRefusal(error) && PROJECT_EXISTS.includes(error.status)) return false;
    throw error;
  }
}

/**
 * Returns the repository's URL without a password, because everybody in the team can read it. Null if it has none that
 * other machines can use.
 */
async function sharedOrigin(folder: string): Promise<string | null> {
  const origin = await originUrlOf(folder);
  if (!origin || origin.includes("::")) return null;
  return normalizeRemoteUrl(origin) ?? origin;
}
