import { isObject } from "../../../common/json.js";
import type {
  BrainLoadCounts,
  BrainLoadTrigger,
  BrainRun,
  ClientBrain,
  RunFact,
} from "../../../common/records/brain-load.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { addressPart } from "../../lib/plain-name.js";
import { anObject, NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_LONG_LIMIT_MS, type CloudRequest } from "../../store/cloud/ask-cloud.js";
import { isRefusal, nullIfMissing } from "../../store/cloud/cloud-error.js";
import { isMadeSince, makeOnce } from "../../store/cloud/make-once.js";
import type { CloudAccess } from "../../store/context.js";
import { retryWhileOverloaded } from "../memory/memory-cloud-client.js";

/** Another run of the same client is under way, here or on another machine. */
export class RunLockedError extends Error {
  override name = "RunLockedError";
  readonly holder: string;

  constructor(holder: string) {
    super(`A run is already in progress (by ${holder}).`);
    this.holder = holder;
  }
}

/** The team cloud refused to undo a run. `laterRun` is set if a later run built on its entries. */
export class UndoRefusedError extends Error {
  override name = "UndoRefusedError";
  readonly laterRun: string | null;

  constructor(message: string, laterRun: string | null) {
    super(message);
    this.laterRun = laterRun;
  }
}

/** A project or a client brain, as the team's memory lists it. */
export interface BrainOverview {
  slug: string;
  name: string;
  kind: "client" | "project";
  active: number;
  pinned: number;
  client_brain_slug: string | null;
}

/** Something that a run did, as the team cloud recorded it. */
export interface RunEvent extends RunFact {
  sourceKey: string | null;
  actor: { kind: string };
}

export interface IngestPayload {
  runId: string;
  saveTo: string | null;
  clientTag: string;
  items: { sourceKey: string; version: string }[];
  entries: readonly object[];
  refused?: readonly object[];
}

export interface IngestResult {
  /** The position of the entry in the request. */
  index: number;
  action: "ADD" | "UPDATE" | "SUPERSEDE" | "NOOP";
  reason?: string;
}

export interface RelevanceProfile {
  /** Null if there is no profile yet. */
  id: string | null;
  body: string;
  /** Titles of entries that sessions read, and titles of entries that a person undid. */
  signals: { used: string[]; undone: string[] };
}

/** What a past run found in one source, for the brain's log. */
export interface BackfillLine {
  sourceKey: string;
  results: { outcome: string }[];
  source: { key: string; title: string; kind?: string; url?: string };
}

interface ClientOptions {
  /** How long to wait before each retry while the cloud's database is overloaded. */
  overloadRetryMs?: readonly number[];
}

interface Request {
  body?: object;
  silenceMs?: number;
  /** Whether to retry while the cloud is overloaded. Only set this if repeating the request changes nothing more. */
  isRetried?: boolean;
}

/** Sends requests to the team cloud about the brains of clients, and about the runs that fill them. */
export class BrainLoadClient {
  private readonly access: CloudAccess;
  private readonly overloadRetryMs?: readonly number[];

  constructor({ workersUrl, apiToken }: CloudAccess, { overloadRetryMs }: ClientOptions = {}) {
    this.access = { workersUrl, apiToken };
    this.overloadRetryMs = overloadRetryMs;
  }

  get address(): string {
    return withoutTrailingSlashes(this.access.workersUrl);
  }

  /** Returns the brains of all clients. Null if the organization doesn't use client brains. */
  async listBrains(): Promise<ClientBrain[] | null> {
    const answer = await nullIfMissing(this.ask<{ brains: ClientBrain[] }>("GET", "/api/client-brains"));
    return answer?.brains ?? null;
  }

  async overview(): Promise<BrainOverview[]> {
    const options = { isRetried: true };
    return (await this.ask<{ projects: BrainOverview[] }>("GET", "/api/memory/projects", options)).projects;
  }

  /** Links the project to a client brain. Null removes the link. */
  async setClientBrain(project: string, brain: string | null): Promise<void> {
    const path = `/api/projects/${addressPart(project, "project")}/client-brain`;
    await this.send("PUT", path, { body: { brain }, isRetried: true });
  }

  async createBrain(name: string): Promise<string> {
    return (await this.ask<{ slug: string }>("POST", "/api/client-brains", { body: { name } })).slug;
  }

  async setProjects(brain: string, projects: readonly string[]): Promise<void> {
    const path = `/api/client-brains/${addressPart(brain, "client brain")}/projects`;
    await this.send("PUT", path, { body: { projects } });
  }

  async startRun(client: string, trigger: BrainLoadTrigger, saveTo: string | null): Promise<BrainRun> {
    const body = { trigger, saveTo };
    const path = pathOf(client, "/runs");
    const start = () => this.ask<{ run: BrainRun }>("POST", path, { body, isRetried: true });
    const isIts = ({ mine, status, groupId, startedAt }: BrainRun, since: number) =>
      mine && status === "running" && groupId === saveTo && isMadeSince(startedAt, since);
    try {
      // If the response gets lost, `makeOnce` finds the run that was started. Otherwise that run would lock out all
      // others until its lock expires.
      return await makeOnce(this.access, {
        dedupeKey: ["brain-load run", client, saveTo],
        make: async () => (await start()).run,
        find: async (since) => (await this.listRuns(client)).find((run) => isIts(run, since)) ?? null,
      });
    } catch (error) {
      if (!isRefusal(error, 409)) throw error;
      const { holder } = isObject(error.body) ? error.body : {};
      throw typeof holder === "string" ? new RunLockedError(holder) : error;
    }
  }

  async heartbeat(client: string, runId: string): Promise<void> {
    await this.send("POST", runPath(client, runId, "/heartbeat"), { body: {} });
  }

  async finishRun(
    client: string,
    runId: string,
    status: "done" | "failed",
    counts: BrainLoadCounts,
  ): Promise<void> {
    const body = { status, counts };
    await this.send("POST", runPath(client, runId, "/finish"), { body, isRetried: true });
  }

  async listRuns(client: string, limit?: number): Promise<BrainRun[]> {
    const path = pathOf(client, limit === undefined ? "/runs" : `/runs?limit=${limit}`);
    return (await this.ask<{ runs: BrainRun[] }>("GET", path)).runs;
  }

  /** Returns what a run did. Null if the team cloud keeps no such events. Empty if it no longer knows the run. */
  async runEvents(client: string, runId: string): Promise<RunEvent[] | null> {
    const events: RunEvent[] = [];
    try {
      for (let after: string | null = ""; after !== null; ) {
        const query: string = after && `?after=${encodeURIComponent(after)}`;
        const page: { events: RunEvent[]; next?: string | null } = await this.ask(
          "GET",
          runPath(client, runId, `/events${query}`),
        );
        events.push(...page.events);
        after = page.next ?? null;
      }
      return events;
    } catch (error) {
      if (!isRefusal(error, 404)) throw error;
      return error.reason === "Run not found" ? [] : null;
    }
  }

  /** Sends the results of a past run to the brain's log. Returns false if the team cloud keeps no such log. */
  async backfillRun(client: string, runId: string, lines: readonly BackfillLine[]): Promise<boolean> {
    try {
      await this.send("POST", runPath(client, runId, "/backfill"), { body: { lines }, isRetried: true });
      return true;
    } catch (error) {
      if (isRefusal(error, 404) && error.reason !== "Run not found") return false;
      throw error;
    }
  }

  /** Returns which sources the team cloud already knows in this version, and which must not be read. */
  async checkItems(
    client: string,
    saveTo: string | null,
    items: readonly { sourceKey: string; version: string }[],
  ): Promise<{ done: Set<string>; blocked: Set<string> }> {
    const answer = await this.ask<{ done: string[]; blocked: string[] }>(
      "POST",
      pathOf(client, "/items/check"),
      { body: { saveTo, items }, isRetried: true },
    );
    return { done: new Set(answer.done), blocked: new Set(answer.blocked) };
  }

  getProfile(client: string, saveTo: string | null): Promise<RelevanceProfile> {
    const path = pathOf(client, `/profile?saveTo=${encodeURIComponent(saveTo ?? "")}`);
    return this.ask("GET", path, { isRetried: true });
  }

  async putProfile(client: string, runId: string, saveTo: string | null, body: string): Promise<void> {
    await this.send("PUT", pathOf(client, "/profile"), { body: { runId, saveTo, body }, isRetried: true });
  }

  async ingest(client: string, payload: IngestPayload): Promise<IngestResult[]> {
    const options = { body: payload, isRetried: true, silenceMs: CLOUD_LONG_LIMIT_MS };
    return (await this.ask<{ results: IngestResult[] }>("POST", pathOf(client, "/ingest"), options)).results;
  }

  /** Makes the team cloud forget which sources a run has read, so that they can be read again. */
  async reload(client: string, runId: string): Promise<{ cleared: string[]; mine: boolean }> {
    const answer = await this.ask<{ cleared: string[]; run?: { mine?: boolean } }>(
      "POST",
      runPath(client, runId, "/reload"),
      { body: {}, silenceMs: CLOUD_LONG_LIMIT_MS },
    );
    return { cleared: answer.cleared, mine: answer.run?.mine === true };
  }

  async undo(client: string, runId: string): Promise<{ kept: unknown }> {
    try {
      const options = { body: {}, silenceMs: CLOUD_LONG_LIMIT_MS };
      const { kept } = await this.ask<{ kept: unknown }>("POST", runPath(client, runId, "/undo"), options);
      return { kept };
    } catch (error) {
      if (!isRefusal(error, 409)) throw error;
      const { laterRun } = isObject(error.body) ? error.body : {};
      throw new UndoRefusedError(error.message, typeof laterRun === "string" ? laterRun : null);
    }
  }

  private ask<T extends object>(method: string, path: string, options: Request = {}): Promise<T> {
    return this.repeated(options, (request) =>
      askCloud(this.access, path, anObject<T>(), { ...request, method }),
    );
  }

  private async send(method: string, path: string, options: Request = {}): Promise<void> {
    await this.repeated(options, (request) => askCloud(this.access, path, NOTHING, { ...request, method }));
  }

  private repeated<T>(
    { isRetried, body, silenceMs }: Request,
    send: (request: CloudRequest) => Promise<T>,
  ): Promise<T> {
    const run = () => send({ json: body, silenceMs });
    return isRetried ? retryWhileOverloaded(run, this.overloadRetryMs) : run();
  }
}

function pathOf(client: string, suffix: string): string {
  return `/api/projects/${addressPart(client, "client brain")}/brain-load${suffix}`;
}

function runPath(client: string, runId: string, suffix: string): string {
  return pathOf(client, `/runs/${addressPart(runId, "run id")}${suffix}`);
}
