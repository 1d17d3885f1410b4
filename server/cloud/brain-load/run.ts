import { isDeepStrictEqual } from "node:util";
import type {
  BrainLoadCounts,
  BrainLoadProfile,
  BrainLoadTrigger,
} from "../../../common/records/brain-load.js";
import { AgentOutputError, AgentUnavailableError } from "../../agents/agent/structured-call.js";
import { isFreeMailDomain } from "../../lib/free-mail.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { isPermanentRefusal } from "../../store/cloud/cloud-error.js";
import type { BrainLoadDeps } from "./deps.js";
import { type Extraction, extractAndVerify } from "./extract/extract-and-verify.js";
import { rewriteProfile, writeFirstProfile } from "./extract/profile.js";
import { CheckFailedError, gatherItems } from "./gather.js";
import { IngestBatch } from "./ingest-batch.js";
import type { BrainLoadItem } from "./item.js";
import { RunRecord } from "./run-record.js";
import { isShuttingDown, trackRun } from "./runs.js";
import { failureReason } from "./sources/google-trouble.js";
import { addUnfinished, readRetries, readWatermarks, removeUnfinished } from "./state.js";
import { sendUnfinishedFinishes } from "./unfinished.js";

const HEARTBEAT_MS = 60_000;

class ShutDownError extends Error {
  constructor() {
    super("The app shut down during the run.");
  }
}

export class SetupChangedError extends Error {
  constructor() {
    super("The setup was changed or removed, so this run has ended.");
  }
}

/**
 * The setup was saved for another organization. This one may have a client with the same name, whose brain must not get
 * the data.
 */
class OtherOrganizationError extends Error {
  constructor() {
    super("This was set up for another organization. Save it again to load here.");
  }
}

/** Checks whether a setup was saved for this team cloud. Older setups name no cloud, so they are valid for any. */
export function isSavedFor({ cloud }: Pick<BrainLoadProfile, "cloud">, address: string | undefined): boolean {
  return !cloud || cloud === address;
}

export interface RunResult {
  runId: string;
  counts: BrainLoadCounts;
}

/** Reads a client's new mails and documents, and adds their facts to the client's brain. */
export async function runBrainLoad(
  profile: BrainLoadProfile,
  trigger: BrainLoadTrigger,
  deps: BrainLoadDeps,
): Promise<RunResult> {
  const { clientSlug } = profile;
  if (!isSavedFor(profile, deps.cloud)) throw new OtherOrganizationError();
  // If these files can't be read, throw before the run starts.
  await Promise.all([readWatermarks(clientSlug), readRetries(clientSlug)]);
  if (isShuttingDown()) throw new ShutDownError();
  await sendUnfinishedFinishes(deps.client, clientSlug, deps.cloud);
  return new LoadRun(profile, trigger, deps).work();
}

/** One run, from taking its lock in the team cloud to reporting its end there. */
class LoadRun {
  private readonly profile: BrainLoadProfile;
  private readonly trigger: BrainLoadTrigger;
  private readonly deps: BrainLoadDeps;
  private record: RunRecord | null = null;
  private heartbeat: NodeJS.Timeout | undefined;
  private starting: Promise<string> | null = null;
  /** The end of the run, once we have started to report it to the team cloud. */
  private ending: { status: "done" | "failed"; report: Promise<void> } | null = null;
  private stopping: Promise<void> | null = null;

  constructor(profile: BrainLoadProfile, trigger: BrainLoadTrigger, deps: BrainLoadDeps) {
    this.profile = profile;
    this.trigger = trigger;
    this.deps = deps;
  }

  private get client(): string {
    return this.profile.clientSlug;
  }

  async work(): Promise<RunResult> {
    // Don't await anything between this check and `trackRun`. Otherwise the app could stop in between without stopping
    // this run.
    if (isShuttingDown()) throw new ShutDownError();
    const entry = trackRun(() => this.stop(), this.client);
    try {
      this.starting = this.begin();
      const runId = await this.starting;
      entry.started(runId);
      const record = await RunRecord.open(this.profile, runId, this.deps.cloud);
      this.record = record;
      try {
        await this.load(runId, record);
      } catch (error) {
        throw await this.fail(runId, record, error);
      }
      return { runId, counts: record.counts };
    } finally {
      clearInterval(this.heartbeat);
      await this.stopping;
      entry.done();
    }
  }

  private async begin(): Promise<string> {
    const { client, heartbeatMs = HEARTBEAT_MS } = this.deps;
    const { id } = await client.startRun(this.client, this.trigger, this.profile.saveTo);
    this.heartbeat = setInterval(() => {
      client.heartbeat(this.client, id).catch(() => undefined);
    }, heartbeatMs);
    return id;
  }

  private async load(runId: string, record: RunRecord): Promise<void> {
    const { deps, profile } = this;
    this.assertRunning();
    const { watermarks, retries } = record;
    const services = { ...deps, beforeItem: () => this.assertSetup() };
    const gathered = await gatherItems(profile, { watermarks, retries, readsMail: true }, services);
    this.assertRunning();
    await record.noteGathered(gathered);
    const providers = profile.domains.filter(isFreeMailDomain);
    record.counts.failed.push(...providers.map((item) => ({ item, reason: "mail-provider" })));

    const { toProcess } = gathered;
    const relevance = toProcess.length > 0 ? await this.openProfile(runId, record) : null;
    const batch = this.openBatch(runId, record);
    for (const item of toProcess) {
      await this.assertSetup();
      record.counts.sentToLlm += 1;
      const found = await this.extract(item, relevance?.body ?? "", record, batch);
      this.assertRunning();
      if (!found) continue;
      record.noteDropped(found.dropped);
      await batch.add(item, found.entries, found.refused, found.outcomes);
    }
    await batch.send();
    this.assertRunning();
    await record.save();
    if (relevance) await this.renewProfile(runId, record, relevance);
    this.assertRunning();
    await this.finish(runId, record, "done");
  }

  private openBatch(runId: string, record: RunRecord): IngestBatch {
    const { clientSlug, saveTo } = this.profile;
    const clientTag = clientSlug.replace(/^client-/, "");
    return new IngestBatch({
      send: async (request) => {
        await this.assertSetup();
        return this.deps.client.ingest(clientSlug, { runId, saveTo, clientTag, ...request });
      },
      taken: (title, result) => record.noteIngested(title, result),
      settled: (items) => record.itemsDone(items),
    });
  }

  /**
   * Has the agent find the facts in an item. Null if the item failed. Throws if the agent isn't available, which ends
   * the run.
   */
  private async extract(
    item: BrainLoadItem,
    relevance: string,
    record: RunRecord,
    batch: IngestBatch,
  ): Promise<Extraction | null> {
    try {
      return await extractAndVerify(item, relevance, this.profile, this.deps.agentCall);
    } catch (error) {
      this.assertRunning();
      const reason = await this.agentFailure(error);
      this.assertRunning();
      if (reason === null) {
        // Save what was found so far. If that fails too, the next run reads these items again.
        await batch.send().catch(() => undefined);
        throw error;
      }
      await record.itemFailed(item, errorMessage(error), reason);
      return null;
    }
  }

  /**
   * Returns the reason if the agent failed because of this prompt. Null if the agent itself isn't available. A text
   * that the agent can't handle fails each time, and must not end every run.
   */
  private async agentFailure(error: unknown): Promise<string | null> {
    if (error instanceof AgentOutputError) return "agent-output-invalid";
    if (!(error instanceof AgentUnavailableError)) return failureReason(error);
    const answers = error.hasStarted && (await this.deps.agentAnswers(this.profile.agent));
    return answers ? "agent-output-invalid" : null;
  }

  /**
   * Returns what earlier runs have learnt about what matters to this client. If there is nothing yet, has the agent
   * write a first profile.
   */
  private async openProfile(runId: string, record: RunRecord) {
    const { client, linkedProjects, knowledge, agentCall } = this.deps;
    const { saveTo } = this.profile;
    const { id, body, signals } = await client.getProfile(this.client, saveTo);
    if (id !== null) return { body, signals };
    const titles: string[] = [];
    for (const project of await linkedProjects(this.client)) {
      const entries = await knowledge(project);
      const visible = entries.filter(({ group_id: group }) => !group || group === saveTo);
      titles.push(...visible.map(({ title }) => title));
    }
    this.assertRunning();
    let first = "";
    try {
      first = await writeFirstProfile(titles, this.profile, agentCall);
    } catch (error) {
      this.assertRunning();
      const reason = await this.agentFailure(error);
      if (reason === null) throw error;
      record.counts.failed.push({ item: "profile", reason });
    }
    await this.assertSetup();
    if (first) await client.putProfile(this.client, runId, saveTo, first);
    return { body: first, signals };
  }

  /**
   * Improves the profile with the results of this run. If that fails, the run still succeeds, because its facts are
   * already saved. Throws only if the app is closing or the user has changed the setup.
   */
  private async renewProfile(
    runId: string,
    { counts, kept }: RunRecord,
    { body, signals }: { body: string; signals: { used: string[]; undone: string[] } },
  ): Promise<void> {
    const { client, agentCall } = this.deps;
    const { saveTo } = this.profile;
    const dropReasons = { ...counts.dropped };
    for (const reason of ["no-client-domain", "bulk"]) {
      const skipped = counts.skipped[reason];
      if (skipped) dropReasons[reason] = skipped;
    }
    try {
      const learnt = { current: body, kept, dropReasons, ...signals };
      const next = await rewriteProfile(learnt, this.profile, agentCall);
      await this.assertSetup();
      await client.putProfile(this.client, runId, saveTo, next);
    } catch (error) {
      this.assertRunning();
      if (error instanceof SetupChangedError) throw error;
      const isOutput = error instanceof AgentOutputError;
      const isAgent = error instanceof AgentUnavailableError;
      const reason = isOutput ? "agent-output-invalid" : isAgent ? "agent-unavailable" : failureReason(error);
      counts.failed.push({ item: "profile", reason });
    }
  }

  /**
   * Reports the end of the run to the team cloud. If there is no answer, stores the report, so that it is sent again
   * later.
   */
  private async finish(runId: string, { counts }: RunRecord, status: "done" | "failed"): Promise<void> {
    const report = this.deps.client.finishRun(this.client, runId, status, counts);
    this.ending = { status, report };
    try {
      await report;
    } catch (error) {
      if (isPermanentRefusal(error)) this.ending = null;
      else await addUnfinished(this.client, { runId, status, counts, cloud: this.deps.cloud });
      throw error;
    }
  }

  /** Ends the run as failed, unless it has already ended. Returns the error to throw. */
  private async fail(runId: string, record: RunRecord, error: unknown): Promise<unknown> {
    if (this.ending) return error;
    if (this.stopping) return new ShutDownError();
    const { failed } = record.counts;
    if (error instanceof AgentUnavailableError) failed.push({ item: "agent", reason: "agent-unavailable" });
    if (error instanceof CheckFailedError) failed.push({ item: "brain", reason: "no-answer" });
    if (error instanceof SetupChangedError) failed.push({ item: "setup", reason: "changed" });
    await record.save().catch(() => undefined);
    if (!this.stopping) await this.finish(runId, record, "failed").catch(() => undefined);
    return error instanceof CheckFailedError ? error.cause : error;
  }

  private assertRunning(): void {
    if (this.stopping) throw new ShutDownError();
  }

  /**
   * Throws if the setup has changed since the run started. A run can take hours, and must not read from a folder or
   * save to a department that a user has removed in the meantime.
   */
  private async assertSetup(): Promise<void> {
    this.assertRunning();
    const now = await this.deps.readSetup(this.client);
    this.assertRunning();
    if (!now || !isDeepStrictEqual(reachOf(now), reachOf(this.profile))) throw new SetupChangedError();
  }

  /** Ends the run because the app is closing, and reports this to the team cloud. Later calls wait for the same end. */
  private stop(): Promise<void> {
    this.stopping ??= this.endWithApp();
    return this.stopping;
  }

  private async endWithApp(): Promise<void> {
    const runId = await this.starting?.catch(() => null);
    clearInterval(this.heartbeat);
    if (!runId) return;
    const record = this.record ?? (await RunRecord.open(this.profile, runId, this.deps.cloud));
    const isOver = this.ending !== null;
    const status = this.ending?.status ?? "failed";
    if (!isOver) record.counts.failed.push({ item: "app", reason: "shutdown" });
    const { counts } = record;
    // Store the report before sending it, because the process may end before the team cloud answers.
    await addUnfinished(this.client, { runId, status, counts, cloud: this.deps.cloud });
    if (!isOver) await record.save().catch(() => undefined);
    try {
      await (this.ending?.report ?? this.deps.client.finishRun(this.client, runId, status, counts));
      await removeUnfinished(this.client, runId);
    } catch (error) {
      if (isPermanentRefusal(error)) await removeUnfinished(this.client, runId);
    }
    if (!isOver) logWarning("brain-load", `${this.client}: run ${runId} ended as failed by the app shutdown`);
  }
}

/** Returns what a setup reads, and where it saves the entries. */
const reachOf = ({ saveTo, sources, domains }: BrainLoadProfile) => ({ saveTo, sources, domains });
