import type {
  MemoryBacklog,
  MemoryEntry,
  MemorySubmission,
  MemorySyncState,
  RelatedMemory,
} from "../../../common/records/memory.js";
import { errorMessage } from "../../lib/log.js";
import { isRefusal } from "../../store/cloud/cloud-error.js";
import { cloudConfigOf, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess, StoreContext } from "../../store/context.js";
import { BrainLogClient } from "../brain/brain-log-client.js";
import { type EntryEdit, editEntry } from "./edit-entry.js";
import { brainRefusalToRpcError, platformMemoryClient, projectMemoryClient } from "./memory-clients.js";
import { MemoryCloudClient, type Requeued } from "./memory-cloud-client.js";

type Context = Pick<StoreContext, "config" | "registry">;
type Done = { ok: boolean; syncState: MemorySyncState };

/** The maximum number of texts that one request puts back into the queue. */
const REQUEUE_LIMIT = 500;

export async function pendingMemories(
  ctx: Context,
): Promise<{ pending: MemorySubmission[]; syncState: MemorySyncState }> {
  const client = platformMemoryClient(ctx);
  if (!client) return { pending: [], syncState: "cloud-disabled" };
  try {
    return { pending: (await client.pending()).pending, syncState: "ok" };
  } catch (error) {
    // Older clouds have no queue of entries to approve.
    if (isRefusal(error, 404)) return { pending: [], syncState: "ok" };
    throw error;
  }
}

export async function decideMemory(
  ctx: Context,
  { id }: { id: string },
  decision: "approve" | "reject",
): Promise<Done> {
  const client = platformMemoryClient(ctx);
  if (!client) return { ok: false, syncState: "cloud-disabled" };
  return { ok: (await client[decision](id)).ok, syncState: "ok" };
}

export async function editMemory(
  ctx: Context,
  edit: EntryEdit,
): Promise<{ memory: MemoryEntry | null; syncState: MemorySyncState }> {
  const changed = await changeMemory(ctx, (memory, cloud) =>
    editEntry({ memory, log: new BrainLogClient(cloud) }, edit),
  );
  return changed
    ? { memory: changed.memory, syncState: "ok" }
    : { memory: null, syncState: "cloud-disabled" };
}

export async function archiveMemory(ctx: Context, { id }: { id: string }): Promise<Done> {
  return doneOf(await changeMemory(ctx, (client) => client.archive(id)));
}

export async function moveMemory(ctx: Context, { id, to }: { id: string; to: string }): Promise<Done> {
  return doneOf(await changeMemory(ctx, (client) => client.move(id, to)));
}

function doneOf(changed: { ok: boolean } | null): Done {
  return changed ? { ok: changed.ok, syncState: "ok" } : { ok: false, syncState: "cloud-disabled" };
}

async function changeMemory<T>(
  { config }: Context,
  change: (client: MemoryCloudClient, cloud: CloudAccess) => Promise<T>,
): Promise<T | null> {
  const cloud = usableCloud(cloudConfigOf(config));
  if (!cloud) return null;
  try {
    return await change(new MemoryCloudClient(cloud), cloud);
  } catch (error) {
    throw brainRefusalToRpcError(error);
  }
}

export async function listMemories(
  ctx: Context,
  { slug, ...options }: { slug: string; type?: string; limit?: number; offset?: number },
): Promise<{ memories: MemoryEntry[]; syncState: MemorySyncState }> {
  const project = await projectMemoryClient(ctx, slug);
  if (project.syncState !== "ok") return { memories: [], syncState: project.syncState };
  return { memories: (await project.client.list(project.slug, options)).memories, syncState: "ok" };
}

export async function searchMemories(
  ctx: Context,
  { slug, query, limit }: { slug: string; query: string; limit?: number },
): Promise<{ hits: MemoryEntry[]; syncState: MemorySyncState }> {
  const project = await projectMemoryClient(ctx, slug);
  if (project.syncState !== "ok") return { hits: [], syncState: project.syncState };
  if (query.trim() === "") return { hits: [], syncState: "ok" };
  return { hits: (await project.client.search(project.slug, query, limit)).hits, syncState: "ok" };
}

export async function relatedMemories(
  ctx: Context,
  { slug, id, hops }: { slug: string; id: string; hops?: number },
): Promise<{ related: RelatedMemory[]; syncState: MemorySyncState }> {
  const project = await projectMemoryClient(ctx, slug);
  if (project.syncState !== "ok") return { related: [], syncState: project.syncState };
  return { related: (await project.client.related(project.slug, id, { hops })).related, syncState: "ok" };
}

export async function memoryBacklog(ctx: Context, { slug }: { slug: string }): Promise<MemoryBacklog> {
  const project = await projectMemoryClient(ctx, slug);
  if (project.syncState !== "ok")
    return { pending: 0, failed: 0, total: 0, oldestPendingMinutes: null, syncState: project.syncState };
  const { pending, failed = 0, total, oldestPendingAt } = await project.client.backlog(project.slug);
  const oldestPendingMinutes =
    oldestPendingAt === null ? null : Math.floor((Date.now() - oldestPendingAt) / 60_000);
  return { pending, failed, total, oldestPendingMinutes, syncState: "ok" };
}

export async function pinMemory(
  ctx: Context,
  { slug, id }: { slug: string; id: string },
  isPinned: boolean,
): Promise<Done> {
  const project = await projectMemoryClient(ctx, slug);
  if (project.syncState !== "ok") return { ok: false, syncState: project.syncState };
  const { ok } = await (isPinned ? project.client.pin(id) : project.client.unpin(id));
  return { ok, syncState: "ok" };
}

export interface RequeueAnswer extends Requeued {
  outcome: "ok" | "forbidden" | "error";
  syncState: MemorySyncState;
  /** Whether the limit was reached, so that more texts are probably stuck. */
  moreLikely: boolean;
  message?: string;
}

export async function requeueStuckMemories(ctx: Context, { slug }: { slug: string }): Promise<RequeueAnswer> {
  const nothing = { requeued: 0, oldest: null, projects: 0, moreLikely: false };
  const project = await projectMemoryClient(ctx, slug);
  if (project.syncState !== "ok") return { outcome: "error", syncState: project.syncState, ...nothing };
  try {
    const answer = await project.client.requeueStuck(project.slug, { limit: REQUEUE_LIMIT });
    const { requeued, oldest, projects } = answer;
    const moreLikely = requeued === REQUEUE_LIMIT;
    return { outcome: "ok", syncState: "ok", requeued, oldest, projects, moreLikely };
  } catch (error) {
    const isForbidden = isRefusal(error, 403);
    const message = isForbidden
      ? "Admin rights are required to requeue stuck episodes."
      : errorMessage(error) || "Requeue failed.";
    return { outcome: isForbidden ? "forbidden" : "error", syncState: "ok", ...nothing, message };
  }
}
