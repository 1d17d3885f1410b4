import type { MemoryEntry, MemorySubmission, RelatedMemory } from "../../../common/records/memory.js";
import { addressPart } from "../../lib/plain-name.js";
import { wait } from "../../lib/wait.js";
import { anObject, anObjectOrNothing } from "../../store/cloud/answer-shapes.js";
import { formatApiError } from "../../store/cloud/api-error.js";
import { askCloud, CLOUD_LONG_LIMIT_MS } from "../../store/cloud/ask-cloud.js";
import type { DescribeRefusal } from "../../store/cloud/cloud-error.js";
import { isMadeSince, isSameText, makeOnce } from "../../store/cloud/make-once.js";
import type { CloudAccess } from "../../store/context.js";

export interface MemoryClientOptions extends CloudAccess {
  /** How long to wait before each retry while the cloud is overloaded. */
  overloadRetryMs?: readonly number[];
}

export interface NewMemory {
  type: string;
  title: string;
  body: string;
  tags?: string[];
  scope: "project" | "org";
  group_id?: string | null;
}

export interface MemoryListOptions {
  limit?: number;
  offset?: number;
  type?: string;
  pinned?: boolean;
  since?: number;
  projectOnly?: boolean;
}

export interface CloudBacklog {
  pending: number;
  failed?: number;
  total: number;
  /** Milliseconds since the epoch. */
  oldestPendingAt: number | null;
}

export interface Requeued {
  requeued: number;
  oldest: number | string | null;
  projects: number;
}

type Ok = { ok: boolean };
const DONE: Ok = { ok: true };
type Query = Record<string, string | number | undefined>;

const OVERLOAD_RETRY_MS = [30_000, 60_000, 120_000];

/** The team's memory in the team cloud. Returns the cloud's answers unchanged. */
export class MemoryCloudClient {
  private readonly access: CloudAccess;
  private readonly overloadRetryMs: readonly number[];

  constructor({ workersUrl, apiToken, overloadRetryMs = OVERLOAD_RETRY_MS }: MemoryClientOptions) {
    this.access = { workersUrl, apiToken };
    this.overloadRetryMs = overloadRetryMs;
  }

  /** Without a project, searches only the entries about the whole organization. */
  search(slug: string | null, query: string, limit = 8): Promise<{ hits: MemoryEntry[] }> {
    return this.get(`${memoryOf(slug)}/search`, { q: query, limit });
  }

  knowledge(slug: string, limit = 50): Promise<{ memories: MemoryEntry[] }> {
    return this.get(`${memoryOf(slug)}/knowledge`, { limit });
  }

  save(slug: string | null, entry: NewMemory): Promise<{ id: string }> {
    const { title, body } = entry;
    return makeOnce(this.access, {
      dedupeKey: ["memory", slug, entry],
      make: () => this.send<{ id: string }>("POST", memoryOf(slug), { body: entry }),
      find: async (since) =>
        (await this.search(slug, title, 20)).hits.find(
          (hit) =>
            isSameText(hit.title, title) && isSameText(hit.body, body) && isMadeSince(hit.created_at, since),
        ) ?? null,
    });
  }

  /** Sends a text that the team cloud later turns into memories. */
  capture(slug: string, text: string, taskId?: string): Promise<unknown> {
    return this.send("POST", `${memoryOf(slug)}/capture`, { body: { text, taskId } });
  }

  syncBatch(
    slug: string,
    texts: readonly string[],
  ): Promise<{ enqueued: number; deduped: number; received?: number; processed?: number }> {
    return this.send("POST", `${memoryOf(slug)}/sync`, { body: { texts }, silenceMs: CLOUD_LONG_LIMIT_MS });
  }

  backlog(slug: string): Promise<CloudBacklog> {
    return this.get(`${memoryOf(slug)}/backlog`);
  }

  requeueStuck(
    slug: string,
    { olderThanMinutes, limit }: { olderThanMinutes?: number; limit?: number } = {},
  ): Promise<Requeued> {
    return this.send("POST", `/api/memory/requeue-stuck${queryOf({ slug, olderThanMinutes, limit })}`);
  }

  core(slug: string, signal?: AbortSignal): Promise<{ markdown: string }> {
    return this.send("GET", `${memoryOf(slug)}/core`, { signal });
  }

  list(slug: string, options: MemoryListOptions = {}): Promise<{ memories: MemoryEntry[]; total?: number }> {
    const { limit = 50, offset = 0, type, pinned, since, projectOnly } = options;
    const flag = (isOn: boolean | undefined) => (isOn ? 1 : undefined);
    const query = { limit, offset, type, pinned: flag(pinned), since, project_only: flag(projectOnly) };
    return this.get(`${memoryOf(slug)}/list`, query);
  }

  related(
    slug: string,
    id: string,
    { hops = 2, limit = 20 }: { hops?: number; limit?: number } = {},
  ): Promise<{ related: RelatedMemory[] }> {
    return this.get(`${memoryOf(slug)}/${addressPart(id, "memory id")}/related`, { hops, limit });
  }

  pin = (id: string): Promise<Ok> => this.send("POST", `${entryOf(id)}/pin`);
  unpin = (id: string): Promise<Ok> => this.send("POST", `${entryOf(id)}/unpin`);

  edit(id: string, patch: { title?: string; body?: string }): Promise<{ memory: MemoryEntry }> {
    return this.changeEntry("PATCH", entryOf(id), patch);
  }

  archive = (id: string): Promise<Ok> => {
    const archive = () => this.decide("archive", id, CLOUD_LONG_LIMIT_MS);
    return retryWhileOverloaded(archive, this.overloadRetryMs);
  };
  /** `to` is the client brain that gets the entry. */
  move = (id: string, to: string): Promise<Ok> => this.changeEntry("POST", `${entryOf(id)}/move`, { to });

  pending = (): Promise<{ pending: MemorySubmission[] }> => this.get("/api/memory/pending");
  approve = (id: string): Promise<Ok> => this.decide("approve", id);
  reject = (id: string): Promise<Ok> => this.decide("reject", id);

  /** Waits for minutes and retries, because the cloud is slow with these changes and sometimes too busy for them. */
  private changeEntry<T extends object>(method: string, path: string, body?: unknown): Promise<T> {
    const change = () => this.send<T>(method, path, { body, silenceMs: CLOUD_LONG_LIMIT_MS });
    return retryWhileOverloaded(change, this.overloadRetryMs);
  }

  /** Archives, approves or rejects an entry. If an earlier attempt got no answer, a 404 means that it succeeded. */
  private async decide(verb: "archive" | "approve" | "reject", id: string, silenceMs?: number): Promise<Ok> {
    const request = { method: "POST", silenceMs, doneBy: [404], explain: DESCRIBE_REFUSAL };
    return (await askCloud(this.access, `${entryOf(id)}/${verb}`, anObjectOrNothing<Ok>(), request)) ?? DONE;
  }

  private get<T extends object>(path: string, query: Query = {}): Promise<T> {
    return this.send("GET", `${path}${queryOf(query)}`);
  }

  private send<T extends object>(
    method: string,
    path: string,
    { body, signal, silenceMs }: { body?: unknown; signal?: AbortSignal; silenceMs?: number } = {},
  ): Promise<T> {
    const request = { method, json: body, signal, silenceMs, explain: DESCRIBE_REFUSAL };
    return askCloud(this.access, path, anObject<T>(), request);
  }
}

const DESCRIBE_REFUSAL: DescribeRefusal = (status, body) =>
  body === null ? `Memory API error: ${status}` : formatApiError(body, status, "");

/** Retries a change while the team cloud's database is overloaded. */
export async function retryWhileOverloaded<T>(
  change: () => Promise<T>,
  waitsMs: readonly number[] = OVERLOAD_RETRY_MS,
): Promise<T> {
  for (const waitMs of waitsMs) {
    try {
      return await change();
    } catch (error) {
      if (!(error instanceof Error && error.message.includes("D1 DB is overloaded"))) throw error;
      // Wait for a random time. Otherwise all machines would retry at the same moment.
      await wait(waitMs * (1 + Math.random() / 2));
    }
  }
  return change();
}

function memoryOf(slug: string | null): string {
  return slug === null ? "/api/memory" : `/api/projects/${addressPart(slug, "project")}/memory`;
}

function entryOf(id: string): string {
  return `/api/memory/${addressPart(id, "memory id")}`;
}

function queryOf(query: Query): string {
  const words = Object.entries(query).flatMap(([key, value]) =>
    value === undefined ? [] : [[key, String(value)]],
  );
  const text = new URLSearchParams(words).toString();
  return text && `?${text}`;
}
