import { logFailure } from "../../../lib/log.js";
import { addressPart } from "../../../lib/plain-name.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { NOTHING } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { isRefusal } from "../../../store/cloud/cloud-error.js";
import { noCloud } from "../../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../../store/context.js";
import { setCloudSynced } from "../../../store/projects/set-cloud-synced.js";
import type { ServerContext } from "../../context.js";
import { backupCloudBoard } from "./backup-board.js";
import { withMoveLock } from "./move-board.js";
import { isOtherProject } from "./other-project.js";
import { assertOfThisCloud, reasonOf } from "./read-from-cloud.js";

type Context = Pick<ServerContext, "config" | "registry" | "getCloudConfig" | "evictBoardManager">;

export type ProjectRemoval =
  | { ok: true; removed: false; reason: string; cardsBackedUp: number }
  | { ok: true; removed: true; slug: string; cardsBackedUp: number };

/** Deletes a project in the team cloud, for everybody. First copies its board to this machine. */
export async function removeProjectFromVoxbury(
  ctx: Context,
  { slug }: { slug: string },
): Promise<ProjectRemoval> {
  const cloud = ctx.getCloudConfig();
  if (!cloud) {
    const reason = noCloud(ctx.config, "Voxbury sync is off — nothing on the server to remove.").message;
    return { ok: true, removed: false, reason, cardsBackedUp: 0 };
  }
  const address = `/api/projects/${addressPart(slug)}`;
  return withMoveLock(slug, async () => {
    const cardsBackedUp = await backup(ctx, cloud, slug, "Couldn't pull cards from Voxbury before delete");
    await deleteProject(cloud, address, cardsBackedUp);
    await leaveDeletedProject(ctx, slug);
    return { ok: true, removed: true, slug, cardsBackedUp };
  });
}

async function deleteProject(cloud: CloudAccess, address: string, cardsBackedUp: number): Promise<void> {
  const failure = (what: string) =>
    new RpcError("INTERNAL_SERVER_ERROR", `Backed up ${cardsBackedUp} card(s) locally, but ${what}.`);
  await askCloud(cloud, address, NOTHING, { method: "DELETE" }).catch((error: unknown) => {
    if (isRefusal(error, 404)) return;
    if (isRefusal(error)) throw failure(`Voxbury delete returned HTTP ${error.status}`);
    throw failure(`Voxbury delete failed: ${reasonOf(error)}`);
  });
}

/**
 * Marks a project as no longer synced. Doesn't throw if that fails, because the cloud has already deleted the project.
 * The board then asks the user what to do with the project.
 */
async function leaveDeletedProject(ctx: Context, slug: string): Promise<void> {
  if (!(await ctx.registry.get(slug))) return;
  await setCloudSynced(ctx, slug, false).catch((error: unknown) =>
    logFailure("project", `${slug} is gone from the team cloud, but still marked as synced`, error),
  );
}

/**
 * Makes a project use only its board on this machine. First copies the cloud's board, unless the cloud is switched off.
 * The rest of the team keeps using the cloud's board.
 */
export async function disconnectProjectFromVoxbury(
  ctx: Context,
  { slug }: { slug: string },
): Promise<{ ok: true; slug: string; cardsBackedUp: number }> {
  const cloud = ctx.getCloudConfig();
  return withMoveLock(slug, async () => {
    const cardsBackedUp = cloud
      ? await backup(ctx, cloud, slug, "Couldn't back up cards from Voxbury before disconnect")
      : 0;
    await setCloudSynced(ctx, slug, false);
    return { ok: true, slug, cardsBackedUp };
  });
}

async function backup(ctx: Context, cloud: CloudAccess, slug: string, failure: string): Promise<number> {
  const project = await ctx.registry.get(slug);
  assertOfThisCloud(project, cloud);
  try {
    if (await isOtherProject(cloud, slug)) {
      throw new RpcError(
        "CONFLICT",
        `The project "${slug}" in Voxbury is not the same as "${project?.name}" on this machine. Nothing was changed.`,
      );
    }
    return await backupCloudBoard(ctx, cloud, slug);
  } catch (error) {
    if (error instanceof RpcError && error.code === "CONFLICT") throw error;
    const sentence = `${failure}: ${reasonOf(error)}. Aborting — your data is safe.`;
    throw new RpcError("INTERNAL_SERVER_ERROR", sentence);
  }
}
