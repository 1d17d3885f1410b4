/*
 * Talks to the design studio over one of two ways behind a single interface: directly with the
 * machine's own address and token, or through the team cloud. Both ways turn their failures into
 * an `RpcError` whose code tells whether another attempt may help, and the rest of the code relies
 * on that code. Creating a job uses it to warn about costs, and waiting for a job uses it to
 * decide whether to keep asking. Answers are checked against schemas before use, with unknown
 * fields kept.
 */
import { z } from "zod";
import { isObject, parseJson, textOf } from "../../../common/json.js";
import type { AppConfig } from "../../../common/records/config.js";
import { followStudioJob, type StudioJob } from "../../../common/studio/follow-job.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { errorMessage } from "../../lib/log.js";
import { fetchOutside } from "../../lib/outside-fetch.js";
import { refusalWords } from "../../lib/refusal-words.js";
import { appendSentence, RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import { wait } from "../../lib/wait.js";
import { ANYTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_LONG_LIMIT_MS } from "../../store/cloud/ask-cloud.js";
import { CloudError, type DescribeRefusal, isRefusal } from "../../store/cloud/cloud-error.js";
import { featureGate } from "../../store/cloud/feature-gates.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";
import { bearer } from "../../store/tokens/bearer.js";

export const STUDIO_UNAVAILABLE =
  "Fennick is unavailable: this machine has no studio configured and is not connected to the team cloud. Connect to the cloud, or set the studio base URL and token in Settings → Connections → Fennick.";

/**
 * The default for a request without its own `silenceMs`. `derivePrompt` passes a longer one.
 */
const ANSWER_LIMIT_MS = 60_000;
/**
 * The pause between two looks at a job, unless the caller sets `pollMs`.
 */
const POLL_MS = 5_000;

/** Something that the design studio can make, such as an image, a video or a model. */
const cartridgeSchema = z.looseObject({
  id: z.string(),
  label: z.string(),
  inputs: z
    .array(
      z.looseObject({
        name: z.string(),
        kind: z.string().optional(),
        required: z.boolean().optional(),
        placeholder: z.string().optional(),
      }),
    )
    .default([]),
  cost: z.unknown().optional(),
  outExt: z.string().optional(),
});
const manifestSchema = z.looseObject({ cartridges: z.array(cartridgeSchema) });
const createdJobSchema = z.looseObject({ jobId: z.string().min(1) });
const promptSchema = z.looseObject({ prompt: z.string() });
/**
 * `status` is any string, so a state that isn't known here doesn't make the answer unreadable. The
 * other two may be missing or null.
 */
const jobSchema = z.looseObject({
  status: z.string(),
  assetUrl: z.string().nullish(),
  error: z.string().nullish(),
});

export type StudioManifest = z.infer<typeof manifestSchema>;

/** The design studio service, reached directly or through the team cloud. */
export interface StudioApi {
  /**
   * Tells which way was chosen: "direct" for the machine's own studio, "proxy" for the cloud.
   */
  kind: "direct" | "proxy";
  url(path: string): string;
  manifest(): Promise<StudioManifest>;
  createJob(cartridgeId: string, args: Record<string, unknown>): Promise<{ jobId: string }>;
  jobStatus(jobId: string): Promise<StudioJob>;
  get(path: string): Promise<unknown>;
  /** `silenceMs` is how long to wait for the answer. Some requests take minutes, for example to write a text. */
  post(path: string, body: unknown, silenceMs?: number): Promise<unknown>;
}

/** Returns access to the studio as it is configured, or a message for the user if there is none. */
export function resolveStudioClient(config: AppConfig): StudioApi | { error: string } {
  const [address = "", token = ""] = [config.studioBaseUrl, config.studioToken].map((text) => text?.trim());
  if (address && token) {
    const base = `${withoutTrailingSlashes(address)}/api`;
    return createStudioApi("direct", base, (...request) => askDirectly(base, token, ...request));
  }
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) return { error: STUDIO_UNAVAILABLE };
  // Asked after the cloud was found usable, so a machine without one gets the advice on how to
  // connect, not the gate's reason.
  const gate = featureGate("fennick");
  if (!gate.on) return { error: gate.reason };
  const base = `${withoutTrailingSlashes(cloud.workersUrl)}/api/studio`;
  return createStudioApi("proxy", base, (...request) => askThroughCloud(cloud, ...request));
}

export function requireStudio(config: AppConfig): StudioApi {
  const studio = resolveStudioClient(config);
  if ("error" in studio) throw new RpcError("PRECONDITION_FAILED", studio.error);
  return studio;
}

/**
 * Returns the studio's answer as JSON, {} if it is empty. Throws with the code "BAD_GATEWAY" if another attempt may
 * succeed, and with other codes if the studio refuses.
 */
type AskStudio = (method: string, path: string, body?: unknown, silenceMs?: number) => Promise<unknown>;

/**
 * Builds the same methods for both ways. They differ just in `ask`, which has to keep the promise
 * on errors described above. `base` is used for `url`, and `ask` gets the path without it.
 */
function createStudioApi(kind: StudioApi["kind"], base: string, ask: AskStudio): StudioApi {
  const url = (path: string) => `${base}${path}`;
  const get = (path: string) => ask("GET", path);
  const post = (path: string, body: unknown, silenceMs?: number) => ask("POST", path, body, silenceMs);
  return {
    kind,
    url,
    get,
    post,
    manifest: async () => parseAnswer(manifestSchema, await get("/manifest")),
    async createJob(cartridgeId, args) {
      // The `catch` covers just the request. Once an answer has arrived, a missing job id is
      // reported below without the warning.
      const answer = await post("/jobs", { cartridgeId, args }).catch(warnAboutOpenJob);
      // An empty answer arrives as {} and fails here for want of a `jobId`, as does an empty id.
      const { data: job } = createdJobSchema.safeParse(answer);
      if (!job) throw new RpcError("BAD_GATEWAY", "Fennick accepted the job but returned no job id");
      return job;
    },
    async jobStatus(jobId) {
      const job = parseAnswer(jobSchema, await get(`/jobs/${encodeURIComponent(jobId)}`));
      // The schema allows null for both fields, and the shared `StudioJob` gets undefined instead.
      return { ...job, assetUrl: job.assetUrl ?? undefined, error: job.error ?? undefined };
    },
  };
}

/**
 * Adds a warning if the job may have started in spite of the error. The studio has no list of its jobs, so only the
 * user can decide whether to try again.
 */
function warnAboutOpenJob(error: unknown): never {
  // Other codes mean that the studio refused the request, so no job was started and the error
  // passes unchanged.
  if (!(error instanceof RpcError) || error.code !== "BAD_GATEWAY") throw error;
  throw appendSentence(error, "The job may have started anyway, and each job costs money.");
}

/**
 * An answer of the wrong shape counts as a temporary failure, so `awaitAsset` asks again after
 * one.
 */
function parseAnswer<Schema extends z.ZodType>(schema: Schema, answer: unknown): z.infer<Schema> {
  const { success, data } = schema.safeParse(answer);
  if (!success) throw new RpcError("BAD_GATEWAY", UNREADABLE);
  return data;
}

async function askThroughCloud(
  cloud: CloudAccess,
  ...[method, path, json, silenceMs = ANSWER_LIMIT_MS]: Parameters<AskStudio>
): Promise<unknown> {
  // Words a refusal by the cloud like one from the direct way. The text comes back as the message
  // of the error caught below.
  const explain: DescribeRefusal = (status, body) =>
    refusalOf(status, textOf(isObject(body) ? body.error : ""));
  try {
    return (
      (await askCloud(cloud, `/api/studio${path}`, ANYTHING, { method, json, silenceMs, explain })) ?? {}
    );
  } catch (error) {
    // A refusal has a status, which decides the code. Failures without one are all "BAD_GATEWAY",
    // and differ just in whether an answer came that couldn't be read.
    if (isRefusal(error)) throw new RpcError(codeOf(error.status), error.message);
    const isUnread = error instanceof CloudError && error.trouble === "unreadable";
    throw new RpcError("BAD_GATEWAY", isUnread ? UNREADABLE : "Fennick could not be reached.");
  }
}

async function askDirectly(
  base: string,
  token: string,
  ...[method, path, body, silenceMs = ANSWER_LIMIT_MS]: Parameters<AskStudio>
): Promise<unknown> {
  const headers: Record<string, string> = { "user-agent": "Plenara", authorization: bearer(token) };
  // Set just when a body is sent, so a GET has neither a body nor a content type.
  if (body !== undefined) headers["content-type"] = "application/json";
  const answer = await fetchOutside(
    `${base}${path}`,
    { method, headers, ...(body !== undefined && { body: JSON.stringify(body) }) },
    { service: "Fennick", silenceMs },
  ).catch((error: unknown) => {
    // No answer came at all, so another attempt may succeed.
    throw new RpcError("BAD_GATEWAY", errorMessage(error));
  });
  const text = answer.body.toString("utf8");
  const json = parseJson(text);
  // Comes before the checks for empty and unreadable text, so that a 500 with an HTML page is
  // reported with its status and not as an unreadable answer.
  if (!answer.ok) {
    throw new RpcError(codeOf(answer.status), refusalOf(answer.status, refusalWords(text)));
  }
  // A blank body is a valid answer and becomes {}. It has to be handled before the next line,
  // which would call it unreadable.
  if (!text.trim()) return {};
  if (json === undefined) throw new RpcError("BAD_GATEWAY", UNREADABLE);
  return json;
}

const UNREADABLE = "Fennick's answer could not be read.";

const refusalOf = (status: number, reason: string) => `Fennick ${status}: ${reason || "it gave no reason"}`;

function codeOf(status: number): RpcErrorCode {
  // Server errors, timeouts (408) and rate limits (429) may pass, so a 503 during polling is
  // followed by another look. A 404 for an unknown job ends the wait at once.
  if (status >= 500 || status === 408 || status === 429) return "BAD_GATEWAY";
  if (status === 403) return "FORBIDDEN";
  return status === 404 ? "NOT_FOUND" : "BAD_REQUEST";
}

/** Lets the design studio write a prompt from a text, such as a blog post. */
export async function derivePrompt(studio: StudioApi, blog: string): Promise<{ prompt: string }> {
  // Writing the text can take minutes, hence the longer limit.
  return parseAnswer(promptSchema, await studio.post("/derive-prompt", { blog }, CLOUD_LONG_LIMIT_MS));
}

export interface JobOptions {
  timeoutMs: number;
  pollMs?: number;
  sleep?: (ms: number) => Promise<unknown>;
}

/** Lets the studio make something, and returns the address of the result. */
export async function runStudioJob(
  studio: Pick<StudioApi, "createJob" | "jobStatus">,
  cartridgeId: string,
  args: Record<string, unknown>,
  options: JobOptions,
): Promise<string> {
  // Creates the job once and doesn't repeat it on failure, since each job costs money. Repeated
  // requests happen just while waiting.
  const { jobId } = await studio.createJob(cartridgeId, args);
  return awaitAsset(studio, { jobId, cartridgeId }, options);
}

/**
 * Waits for a job that has been started, and returns the address of the result. `report` gets each status of the job.
 */
export async function awaitAsset(
  studio: Pick<StudioApi, "jobStatus">,
  { jobId, cartridgeId }: { jobId: string; cartridgeId: string },
  { timeoutMs, pollMs = POLL_MS, sleep = wait }: JobOptions,
  report: (status: string) => void = () => {},
): Promise<string> {
  // Reports each status that was read, including the last one. A look that fails throws before it
  // gets to `report`.
  const readStatus = async () => {
    const job = await studio.jobStatus(jobId);
    report(job.status);
    return job;
  };
  const job = await followStudioJob(readStatus, {
    timeoutMs,
    pollMs,
    sleep,
    // Lets the wait outlast failures marked as temporary. Any other error ends it and reaches the
    // caller.
    mayPass: (error) => error instanceof RpcError && error.code === "BAD_GATEWAY",
  });
  // A job that is done without an address counts as a failure, since the caller needs the address.
  if (job?.status === "done") {
    if (job.assetUrl) return job.assetUrl;
    throw new Error(`Fennick finished ${cartridgeId} but returned no asset`);
  }
  if (job?.status === "error") {
    throw new Error(`Fennick failed on ${cartridgeId}: ${job.error || "unknown error"}`);
  }
  // Reached when the wait ended with neither "done" nor "error". The limit is given in rounded
  // seconds: 90000 gives 90s, 1499 gives 1s.
  throw new Error(`Fennick timed out on ${cartridgeId} after ${Math.round(timeoutMs / 1000)}s`);
}
