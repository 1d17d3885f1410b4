import type {
  BrainLoadEstimate,
  BrainLoadKind,
  BrainLoadProfile,
  BrainRun,
  ClientBrain,
  RunDetail,
} from "../../../common/records/brain-load.js";
import { findClaudeOnPath } from "../../agents/agent/agent-binary.js";
import { type BackgroundJob, getJob, startJob } from "../../agents/background-jobs.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { isFreeMailDomain } from "../../lib/free-mail.js";
import { isFresh } from "../../lib/fresh.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { mayHaveHappened } from "../../store/cloud/cloud-error.js";
import { cloudConfigOf, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import { brainRefusalToRpcError } from "../memory/memory-clients.js";
import { type BrainLoadClient, RunLockedError, UndoRefusedError } from "./brain-load-client.js";
import { brainLoadClientOf, brainLoadDeps, type LoadContext } from "./deps.js";
import { findOrCreateBrain } from "./find-brain.js";
import { CheckFailedError, gatherItems } from "./gather.js";
import { linesOfRun } from "./item-lines.js";
import { isSavedFor, runBrainLoad } from "./run.js";
import { runGroups } from "./run-detail.js";
import { activeRuns } from "./runs.js";
import { estimateChars } from "./sources/mail-source.js";
import {
  changeWatermarks,
  listSetups,
  readRetries,
  readSetup,
  readWatermarks,
  removeSetup as removeStoredSetup,
  saveSetup as storeSetup,
} from "./state.js";
import { lowerWatermarks } from "./watermarks.js";

interface OneClient {
  clientSlug: string;
}

interface OneRun extends OneClient {
  runId: string;
}

const KNOWN_FOR_MS = 60_000;
const RUNS_SHOWN = 100;

/** When each team cloud last confirmed that the organization uses client brains, by the cloud's address and token. */
const available = new Map<string, number>();

function keyOf(ctx: LoadContext): string {
  const { workersUrl, apiToken } = usableCloud(cloudConfigOf(ctx.config)) ?? {};
  return `${workersUrl}\n${apiToken}`;
}

async function listBrains(ctx: LoadContext, client: BrainLoadClient): Promise<ClientBrain[] | null> {
  const brains = await client.listBrains();
  if (brains) available.set(keyOf(ctx), Date.now());
  else available.delete(keyOf(ctx));
  return brains;
}

/**
 * Throws if the organization doesn't use client brains. Remembers for a while that it does, because pages ask about a
 * job or a run every few seconds.
 */
async function requireClient(ctx: LoadContext): Promise<BrainLoadClient> {
  const client = brainLoadClientOf(ctx.config);
  const isKnown = isFresh(available.get(keyOf(ctx)) ?? 0, KNOWN_FOR_MS);
  if (client && (isKnown || (await listBrains(ctx, client)) !== null)) return client;
  throw new RpcError("FORBIDDEN", "Load the Brain is not switched on for your organization.");
}

function agents() {
  const isReady = findClaudeOnPath() !== null;
  const noModels: string[] = [];
  return [
    {
      id: "claude",
      label: "Claude Code",
      models: noModels,
      ready: isReady,
      ...(!isReady && { reason: "Claude Code was not found on this machine." }),
    },
    {
      id: "cursor",
      label: "Cursor",
      models: noModels,
      ready: false,
      reason: "Cursor cannot run unattended here",
    },
  ];
}

interface Department {
  id: string;
  name: string;
}

interface Departments {
  departments: Department[];
  mainDepartment: string | null;
}

/** Returns the departments that this user may save entries to. */
async function readDepartments({ config }: LoadContext): Promise<Departments> {
  const cloud = usableCloud(cloudConfigOf(config));
  if (!cloud) throw new Error("No cloud connection.");
  const me = anObject<{ departments?: Department[]; mainDepartment?: Department | null }>();
  const { departments = [], mainDepartment } = await askCloud(cloud, "/api/whoami", me);
  return { departments, mainDepartment: mainDepartment?.id ?? null };
}

/** Returns all client setups with their runs. */
export async function listBrainLoads(ctx: LoadContext) {
  const client = brainLoadClientOf(ctx.config);
  const brains = client && (await listBrains(ctx, client));
  if (!client || !brains) return { enabled: false as const };
  const configs = await listSetups();
  const runs: Record<string, BrainRun[]> = {};
  const runErrors: Record<string, string> = {};
  const readRuns = configs.map(async ({ clientSlug }) => {
    runs[clientSlug] = await client.listRuns(clientSlug).catch((error: unknown) => {
      runErrors[clientSlug] = errorMessage(error);
      return [];
    });
  });
  const [whoami] = await Promise.all([readDepartments(ctx).catch(() => null), ...readRuns]);
  return {
    enabled: true as const,
    configs,
    /** The clients whose setup is for another organization, and therefore doesn't run here. */
    foreign: configs.flatMap((setup) => (isSavedFor(setup, client.address) ? [] : setup.clientSlug)),
    brains,
    runs,
    runErrors,
    agents: agents(),
    departments: whoami?.departments ?? null,
    mainDepartment: whoami?.mainDepartment ?? null,
  };
}

/**
 * Saves a client's setup. `began` is the setup from which the user started editing. With it, changes that another
 * window has saved since then are kept.
 */
export async function saveSetup(
  ctx: LoadContext,
  { projects, began, ...sent }: BrainLoadProfile & { projects: string[]; began?: object | undefined },
): Promise<BrainLoadProfile> {
  const client = await requireClient(ctx);
  const earlier = began && sent.clientSlug ? await readSetup(sent.clientSlug) : null;
  const setup = earlier ? await mergeEdits(earlier, sent, began, { together: ["agent"] }) : sent;
  const { departments } = await readDepartments(ctx).catch(() => {
    const message = "Could not read your departments from the brain. Try again.";
    throw new RpcError("INTERNAL_SERVER_ERROR", message);
  });
  assertNoMailProvider(setup);
  const { saveTo } = setup;
  if (saveTo === null && departments.length > 0)
    throw new RpcError("BAD_REQUEST", "Pick a department to save to.");
  if (saveTo !== null && !departments.some(({ id }) => id === saveTo))
    throw new RpcError("BAD_REQUEST", "You are not a member of that department.");

  const clientSlug = await brainFor(client, setup, projects);
  await client.setProjects(clientSlug, projects);
  const stored = { ...setup, clientSlug, cloud: client.address };
  await storeSetup(stored);
  return stored;
}

function assertNoMailProvider({ domains }: BrainLoadProfile): void {
  const provider = domains.find(isFreeMailDomain);
  if (provider === undefined) return;
  throw new RpcError("BAD_REQUEST", `${provider} is a mail provider. Enter the person's address instead.`);
}

async function brainFor(
  client: BrainLoadClient,
  { clientSlug, clientName: name }: BrainLoadProfile,
  projects: string[],
): Promise<string> {
  const brains = (await client.listBrains()) ?? [];
  const known = brains.find(({ slug }) => slug === clientSlug);
  return known?.slug ?? (await findOrCreateBrain(client, { name, projects }, brains));
}

/** Estimates what the next run of a setup would read, and what that costs. */
export async function estimateRun(
  ctx: LoadContext,
  { config }: { config: BrainLoadProfile },
  signal?: AbortSignal,
): Promise<BrainLoadEstimate> {
  const client = await requireClient(ctx);
  assertNoMailProvider(config);
  const { clientSlug } = config;
  const deps = { ...brainLoadDeps(ctx, client), signal };
  // Throw at once if there is no Google account. Otherwise every source would fail with the same message.
  await deps.token();
  const [watermarks, retries] = clientSlug
    ? await Promise.all([readWatermarks(clientSlug, deps.cloud), readRetries(clientSlug)])
    : [{}, {}];
  const { toProcess, failures } = await gatherItems(
    config,
    { watermarks, retries, readsMail: false },
    deps,
  ).catch((error: unknown) => {
    throw error instanceof CheckFailedError ? error.cause : error;
  });
  const perSource: Record<BrainLoadKind, number> = { gemini: 0, drive: 0, gmail: 0 };
  let tokens = 0;
  for (const item of toProcess) {
    perSource[item.kind] += 1;
    const characters = item.unread ? estimateChars(item) : item.text.length;
    tokens += Math.ceil(characters / 4) * 2 + 3_000;
  }
  const failed = failures.map(({ key, error }) => ({ key, error }));
  return { items: toProcess.length, perSource, tokens, failed };
}

/** The id of each client's last job in this process. */
const lastJobs = new Map<string, string>();

interface RunningLoad extends OneClient {
  /** Null while the run is starting. */
  runId: string | null;
  /** The background job, if a user started the run. Null if the schedule started it. */
  jobId: string | null;
}

function runningJob(clientSlug: string): string | null {
  const id = lastJobs.get(clientSlug);
  return id !== undefined && getJob(id)?.status === "running" ? id : null;
}

/**
 * Returns the runs in progress in this process, including scheduled ones. Makes no requests, because pages call this
 * every few seconds.
 */
export function listRunning(): RunningLoad[] {
  const runs = new Map(activeRuns().map(({ client, runId }) => [client, runId]));
  const clients = new Set([...runs.keys(), ...lastJobs.keys()]);
  return [...clients]
    .map((clientSlug) => ({
      clientSlug,
      runId: runs.get(clientSlug) ?? null,
      jobId: runningJob(clientSlug),
    }))
    .filter(({ clientSlug, jobId }) => jobId !== null || runs.has(clientSlug));
}

export async function syncNow(ctx: LoadContext, { clientSlug }: OneClient): Promise<{ jobId: string }> {
  const client = await requireClient(ctx);
  const setup = await readSetup(clientSlug);
  if (!setup) throw new RpcError("NOT_FOUND", `No Load the Brain setup for ${clientSlug}.`);
  if (runningJob(clientSlug)) throw new RpcError("CONFLICT", "Already running.");
  const { id } = startJob(async (report) => {
    report("Starting");
    try {
      return (await runBrainLoad(setup, "manual", brainLoadDeps(ctx, client))).counts;
    } catch (error) {
      throw error instanceof RunLockedError ? new Error(`Already running (by ${error.holder}).`) : error;
    }
  });
  lastJobs.set(clientSlug, id);
  return { jobId: id };
}

export async function findJob(ctx: LoadContext, { jobId }: { jobId: string }): Promise<BackgroundJob> {
  await requireClient(ctx);
  const job = getJob(jobId);
  if (!job) throw new RpcError("NOT_FOUND", "No such job.");
  return job;
}

export async function listRuns(ctx: LoadContext, { clientSlug }: OneClient): Promise<BrainRun[]> {
  const client = await requireClient(ctx);
  return client.listRuns(clientSlug, RUNS_SHOWN).catch((error: unknown) => {
    throw brainRefusalToRpcError(error);
  });
}

export async function runDetail(ctx: LoadContext, { clientSlug, runId }: OneRun): Promise<RunDetail> {
  const client = await requireClient(ctx);
  const [events, lines] = await Promise.all([
    client.runEvents(clientSlug, runId).catch((error: unknown) => {
      throw brainRefusalToRpcError(error);
    }),
    linesOfRun(clientSlug, runId),
  ]);
  const isSkipped = ({ status }: { status: string }) => status.startsWith("skipped:");
  const itemLines = lines.filter((line) => !isSkipped(line));
  return {
    items: runGroups(events ?? [], itemLines),
    skipped: lines.filter(isSkipped),
    fromBrain: (events ?? []).length > 0,
    tooOld: events === null,
  };
}

export async function undoRun(ctx: LoadContext, { clientSlug, runId }: OneRun): Promise<{ kept: unknown }> {
  const client = await requireClient(ctx);
  return client.undo(clientSlug, runId).catch((error: unknown) => {
    if (!(error instanceof UndoRefusedError)) throw error;
    throw new RpcError("CONFLICT", error.message, { laterRun: error.laterRun });
  });
}

/** Makes the next run read the sources of an earlier run again. */
export async function reloadRun(
  ctx: LoadContext,
  { clientSlug, runId }: OneRun,
): Promise<{ cleared: number }> {
  const client = await requireClient(ctx);
  const { cleared, mine } = await client.reload(clientSlug, runId).catch(async (error: unknown) => {
    // If the answer got lost, we don't know which sources the cloud has cleared, and a second request wouldn't name
    // them again. So read all sources of the run again, which costs little.
    if (mayHaveHappened(error)) await lowerWatermarksForReload(clientSlug, runId);
    throw error;
  });
  if (mine) await lowerWatermarksForReload(clientSlug, runId, cleared);
  return { cleared: cleared.length };
}

/**
 * Lowers the client's watermarks, so that the next run finds the items of an earlier run again. Without `clearedKeys`,
 * that means all items that the earlier run has read.
 */
export async function lowerWatermarksForReload(
  clientSlug: string,
  runId: string,
  clearedKeys?: readonly string[],
): Promise<void> {
  const cleared = clearedKeys && new Set(clearedKeys);
  const items = (await linesOfRun(clientSlug, runId)).flatMap(({ key, kind, modifiedAt }) =>
    (cleared?.has(key) ?? true) && kind && modifiedAt !== undefined ? [{ kind, modifiedAt }] : [],
  );
  if (items.length > 0) await changeWatermarks(clientSlug, (stored) => lowerWatermarks(stored, items));
}

export async function removeSetup(ctx: LoadContext, { clientSlug }: OneClient): Promise<{ ok: true }> {
  await requireClient(ctx);
  await removeStoredSetup(clientSlug);
  return { ok: true };
}
