/*
 * Reports on a project's memory files in the team cloud, syncs them on demand, and finds or
 * removes what a retired memory tool left in the repository. The two status functions answer with
 * plain values if there is no cloud or repository, while the two actions throw an `RpcError`
 * before they change anything.
 */
import { buildPlan } from "../../../cloud/skerrow/removal-plan.js";
import {
  NO_CLOUD_MESSAGE,
  removeSkerrowForProject,
  type SkerrowRemovalResult,
} from "../../../cloud/skerrow/remove-for-project.js";
import { addressPart } from "../../../lib/plain-name.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { aList } from "../../../store/cloud/answer-shapes.js";
import { requireCloud } from "../../../store/cloud/require-cloud.js";
import type { ServerContext } from "../../context.js";
import { fieldsOf, readFromCloud } from "./read-from-cloud.js";

type Context = Pick<ServerContext, "registry" | "getCloudConfig" | "brain">;

/** Returns how many memory files the team cloud has for a project, and when the last one was sent. */
export async function brainSyncStatus(
  ctx: Context,
  { slug }: { slug: string },
): Promise<{ enabled: boolean; fileCount: number; lastSyncAt: string | null }> {
  const cloud = ctx.getCloudConfig();
  if (!cloud) return { enabled: false, fileCount: 0, lastSyncAt: null };
  // A null answer counts as an empty list, so `enabled` stays true with a `fileCount` of 0.
  const files = (await readFromCloud(cloud, `/api/brain/${addressPart(slug)}/_index`, aList())) ?? [];
  // Files without a text `uploaded` still count: three files of which two have a time give a
  // `fileCount` of 3.
  const times = files.map((file) => fieldsOf(file).uploaded).filter((time) => typeof time === "string");
  // Sorts as text, so the last entry is the latest only if all times share a format that sorts by
  // time, such as ISO 8601 in UTC.
  return { enabled: true, fileCount: files.length, lastSyncAt: times.sort().at(-1) ?? null };
}

export async function syncBrainNow(ctx: Context, { slug }: { slug: string }) {
  const cloud = requireCloud(ctx, "Voxbury sync is off — enable it in Settings → Connections → Voxbury.");
  const project = await ctx.registry.get(slug);
  if (!project) throw new RpcError("NOT_FOUND", "Project not found.");
  if (!project.cloudSynced) throw new RpcError("PRECONDITION_FAILED", "Sync this project to Voxbury first.");
  if (!project.repoPath) {
    throw new RpcError("PRECONDITION_FAILED", "This project is browse-only (no local repo to sync).");
  }
  const result = await ctx.brain.syncBrain(
    slug,
    project.repoPath,
    cloud,
    project.syncExtra ?? [],
    "sync-now",
  );
  const { pulled, pushed, merged, conflicts, unchanged, errors } = result;
  return { pulled, pushed, merged, conflicts, unchanged: unchanged.length, errors };
}

/** Checks whether a project's repository still contains anything of the retired memory tool. */
export async function skerrowStatus(
  ctx: Context,
  { slug }: { slug: string },
): Promise<{ installed: boolean }> {
  const project = await ctx.registry.get(slug);
  if (!project?.repoPath) return { installed: false };
  const plan = await buildPlan(project.repoPath);
  // Entries in `leftAlone` count too, so a repository with nothing else left still reports true.
  return {
    installed:
      plan.deleteSkerrow ||
      plan.hooksToRemove > 0 ||
      plan.editClaudeMd ||
      plan.rulesToDelete.length > 0 ||
      plan.leftAlone.length > 0,
  };
}

export async function removeSkerrow(
  ctx: Context,
  { slug, apply }: { slug: string; apply: boolean },
): Promise<SkerrowRemovalResult> {
  const project = await ctx.registry.get(slug);
  if (!project?.repoPath) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "This project has no local repo, so there is no Skerrow to remove.",
    );
  }
  const cloud = ctx.getCloudConfig();
  // These two checks are skipped without `apply`, so a plain look needs neither a cloud nor a
  // synced project.
  if (apply && !cloud) throw new RpcError("PRECONDITION_FAILED", NO_CLOUD_MESSAGE);
  if (apply && !project.cloudSynced) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Sync this project to Voxbury first. Its .skerrow knowledge moves into the project's memory there.",
    );
  }
  // After the checks above, `cloud` can only be null here if `apply` is false.
  return removeSkerrowForProject(ctx, {
    slug,
    repoPath: project.repoPath,
    apply,
    cloud: project.cloudSynced ? cloud : null,
    // Passed as a callback, so the removal decides when the setting is switched off.
    async setSyncSkerrowOff() {
      await ctx.registry.updateMeta(slug, { syncSkerrow: false });
    },
  });
}
