import type { MemoryEntry } from "../../../common/records/memory.js";
import { brainNotConnected } from "../../store/cloud/require-cloud.js";
import type { StoreContext } from "../../store/context.js";
import { brainRefusalToRpcError, memoryClientOf } from "../memory/memory-clients.js";
import type { MemoryCloudClient } from "../memory/memory-cloud-client.js";
import { requireBrainClient } from "./project-brains.js";

type Context = Pick<StoreContext, "config">;
type From = "project" | "client";

export interface BrainEntry extends MemoryEntry {
  from: From;
}

export interface EntriesQuery {
  project: string;
  source: From | "both";
  query?: string;
  pinned?: boolean;
  type?: string;
  /** The time from which entries are returned, in milliseconds since the epoch. */
  since?: number;
  offset?: number;
}

const PAGE_SIZE = 50;
const LONG_PAGE_SIZE = 200;

export function requireMemoryClient({ config }: Context): MemoryCloudClient {
  const client = memoryClientOf(config);
  if (!client) throw brainNotConnected(config);
  return client;
}

/**
 * Returns a page of the entries about a project, its client or both, newest first. With a `query`, returns the best
 * matches instead.
 */
export async function listEntries(
  ctx: Context,
  input: EntriesQuery,
): Promise<{ entries: BrainEntry[]; total: number }> {
  const { project, source, query = "", offset = 0 } = input;
  const memory = requireMemoryClient(ctx);
  const brains = await requireBrainClient(ctx).listBrains();
  const client = brains?.find(({ projects }) => projects.includes(project))?.slug;
  const sources: { from: From; slug: string }[] = [];
  if (source !== "client") sources.push({ from: "project", slug: project });
  if (source !== "project" && client) sources.push({ from: "client", slug: client });
  const [first] = sources;
  if (!first) return { entries: [], total: 0 };

  if (query.trim()) {
    const { hits } = await memory.search(project, query, PAGE_SIZE);
    const entries = hits
      .filter(({ scope }) => scope !== "org")
      .map((hit) => entryFrom(hit, client && hit.project_slug === client ? "client" : "project"))
      .filter((entry) => sources.some(({ from }) => from === entry.from) && fits(entry, input));
    return { entries, total: entries.length };
  }
  if (sources.length === 1) {
    const { memories, total = 0 } = await memory.list(first.slug, listOptions(input, PAGE_SIZE, offset));
    return { entries: memories.map((entry) => entryFrom(entry, first.from)), total };
  }
  const lists = await Promise.all(
    sources.map(({ from, slug }) => readUpTo(offset + PAGE_SIZE, memory, slug, from, input)),
  );
  const merged = lists.flatMap(({ entries }) => entries).toSorted((a, b) => createdAt(b) - createdAt(a));
  return {
    entries: merged.slice(offset, offset + PAGE_SIZE),
    total: lists.reduce((sum, { total }) => sum + total, 0),
  };
}

async function readUpTo(
  wanted: number,
  memory: MemoryCloudClient,
  slug: string,
  from: From,
  input: EntriesQuery,
): Promise<{ entries: BrainEntry[]; total: number }> {
  const entries: BrainEntry[] = [];
  for (;;) {
    const page = await memory.list(slug, listOptions(input, LONG_PAGE_SIZE, entries.length));
    entries.push(...page.memories.map((entry) => entryFrom(entry, from)));
    const { total = Number.POSITIVE_INFINITY } = page;
    if (page.memories.length === 0 || entries.length >= Math.min(wanted, total))
      return { entries, total: page.total ?? entries.length };
  }
}

function listOptions({ type, pinned, since }: EntriesQuery, limit: number, offset: number) {
  return { limit, offset, type, pinned, since, projectOnly: true };
}

function entryFrom(entry: MemoryEntry, from: From): BrainEntry {
  const { tags } = entry;
  return { ...entry, ...(Array.isArray(tags) && { tags: JSON.stringify(tags) }), from };
}

function fits(entry: MemoryEntry, { pinned, type, since }: EntriesQuery): boolean {
  if (pinned && entry.pinned !== 1) return false;
  if (type && entry.type !== type) return false;
  return since === undefined || createdAt(entry) >= since;
}

/** Returns the entry's time in milliseconds. Some clouds send that, others a date as text. */
function createdAt({ created_at: created = 0 }: MemoryEntry): number {
  return new Date(created).getTime() || 0;
}

/** Pins or unpins an entry. `ok` says whether the cloud has done so. */
export async function pinEntry(
  ctx: Context,
  { id }: { id: string },
  isPinned: boolean,
): Promise<{ ok: boolean }> {
  const memory = requireMemoryClient(ctx);
  try {
    return await (isPinned ? memory.pin(id) : memory.unpin(id));
  } catch (error) {
    throw brainRefusalToRpcError(error);
  }
}
