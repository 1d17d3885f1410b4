import { z } from "zod";
import type { ChipDraft, ChipFile } from "../../../../common/cowork/chip-package.js";
import { isObject, type JsonObject, parseJson } from "../../../../common/json.js";
import { addressPart } from "../../../lib/plain-name.js";
import { CLOUD_LONG_LIMIT_MS, cloudFetch, jsonRequest } from "../../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../../store/cloud/platform-cloud-config.js";
import { type Capability, capabilityFileSchema, capabilitySchema } from "./capability.js";
import {
  type SavedDraft,
  type ShareRequest,
  type ShownFile,
  type StoredTestRun,
  type Submission,
  savedDraftSchema,
  shareRequestSchema,
  shownFileSchema,
  submissionSchema,
  testRunSchema,
} from "./review-records.js";
import { type TestRun, testRunBody } from "./test-run-body.js";

export interface ResultFile {
  contentType: string;
  base64: string;
  /** How long the run took; null for a file that a person uploaded. */
  seconds: number | null;
}

/** Requests that carry files take as long as a slow line needs for 10 MB. */
const WITH_FILES = { limitMs: CLOUD_LONG_LIMIT_MS };

const versionSchema = z.looseObject({
  files: z.array(capabilityFileSchema),
  reviewHash: z.string().nullish(),
});

/** A version's files, with the hash that a review names. */
export type ReviewedVersion = z.infer<typeof versionSchema>;

/** The registry said no. After any other failure nobody knows whether it made the change. */
export class RegistryRefusal extends Error {
  override name = "RegistryRefusal";
}

/** The team's registry of skills. Its refusals are errors in its own words. */
export class CapabilityClient {
  private readonly baseUrl: string;
  private readonly settings: { apiToken: string };

  constructor(baseUrl: string, apiToken: string) {
    this.baseUrl = withoutTrailingSlashes(baseUrl);
    this.settings = { apiToken };
  }

  async list(family: string): Promise<Capability[]> {
    const { capabilities } = await this.read(`/api/capabilities?family=${encodeURIComponent(family)}`);
    return readable(capabilitySchema, capabilities);
  }

  async files(id: string): Promise<ChipFile[]> {
    return versionSchema.parse(await this.read(`${chip(id)}/files`, WITH_FILES)).files;
  }

  async publish(entries: readonly unknown[]): Promise<number> {
    const body = jsonRequest("PUT", { capabilities: entries });
    const response = await this.send("/api/capabilities", body, WITH_FILES);
    if (!response.ok) throw new Error(`Capability publish returned ${response.status}`);
    const answer: unknown = await response.json();
    return isObject(answer) && typeof answer.count === "number" ? answer.count : 0;
  }

  setEnabled(id: string, enabled: boolean, level: "org" | "user" = "org"): Promise<void> {
    return this.put("PUT", `${chip(id)}/state`, { enabled, level });
  }

  async shareRequests(): Promise<ShareRequest[]> {
    return readable(shareRequestSchema, (await this.read("/api/capabilities/share-requests")).requests);
  }

  async requestShare(id: string, note?: string): Promise<void> {
    await this.write("POST", `${chip(id)}/share-request`, { note });
  }

  async decideShare(id: string, approve: boolean, note?: string): Promise<void> {
    await this.write("POST", `${chip(id)}/share-decision`, { approve, note });
  }

  async setSunset(id: string, sunsetAt: string | null, note?: string): Promise<void> {
    await this.write("POST", `${chip(id)}/sunset`, { sunsetAt, note });
  }

  async features(): Promise<unknown[]> {
    return listOf((await this.read("/api/capabilities/features")).features);
  }

  patch(id: string, fields: { reviewVerdict: string | null } | { deleted: boolean }): Promise<void> {
    return this.put("PATCH", chip(id), fields);
  }

  setOrder(ids: readonly string[]): Promise<void> {
    return this.put("PUT", "/api/capabilities/order", { ids });
  }

  async saveDraft(id: string, draft: ChipDraft): Promise<SavedDraft> {
    return savedDraftSchema.parse(await this.write("PUT", `${chip(id)}/draft`, draft, WITH_FILES));
  }

  async uploadTestRun(id: string, run: TestRun): Promise<void> {
    const headers = { "content-type": "application/json" };
    const request = { method: "PUT", headers, body: await testRunBody(run) };
    await this.answered(await this.send(`${chip(id)}/test-runs`, request, WITH_FILES));
  }

  async testRuns(id: string, version: number): Promise<StoredTestRun[]> {
    return readable(testRunSchema, (await this.read(`${chip(id)}/test-runs?version=${version}`)).runs);
  }

  testRunFile(id: string, runId: string, n: number): Promise<ShownFile> {
    return this.shownFile(`${chip(id)}/test-runs/${addressPart(runId, "test run")}/file/${n}`);
  }

  async submit(id: string): Promise<void> {
    await this.write("POST", `${chip(id)}/submit`, {});
  }

  async publishVersion(id: string, reviewHash: string): Promise<void> {
    await this.write("POST", `${chip(id)}/publish`, { reviewHash });
  }

  async reject(id: string, note: string, reviewHash: string): Promise<void> {
    await this.write("POST", `${chip(id)}/reject`, { note, reviewHash });
  }

  async submissions(): Promise<Submission[]> {
    return readable(submissionSchema, (await this.read("/api/capabilities/submissions")).submissions);
  }

  async reviewedVersion(id: string, version: number): Promise<ReviewedVersion> {
    const record = versionSchema.safeParse(
      await this.read(`${chip(id)}/files?version=${version}`, WITH_FILES),
    );
    if (!record.success) throw new Error(`The registry's files of ${id} could not be read.`);
    return record.data;
  }

  /** With the hash of a review, fails for a version that is another by now. */
  async versionFiles(id: string, version: number, reviewHash?: string): Promise<ChipFile[]> {
    const record = await this.reviewedVersion(id, version);
    if (reviewHash !== undefined && record.reviewHash !== reviewHash) {
      throw new Error(`Version ${version} of ${id} has changed since it was reviewed.`);
    }
    return record.files;
  }

  previewState(id: string): Promise<JsonObject> {
    return this.read(`${chip(id)}/preview`);
  }

  previewFile(id: string, which: "own" | "review"): Promise<ShownFile> {
    return this.shownFile(`${chip(id)}/preview/file?which=${which}`);
  }

  /** Only one machine at a time makes a chip's preview. */
  async claimPreview(id: string): Promise<"claimed" | "busy"> {
    const path = `${chip(id)}/preview/claim`;
    const response = await this.send(path, { method: "POST" });
    await response.body?.cancel();
    if (response.status === 409) return "busy";
    if (!response.ok) throw refusal(response.status, path);
    return "claimed";
  }

  async uploadPreview(id: string, file: ResultFile): Promise<void> {
    await this.write("PUT", `${chip(id)}/preview`, file, WITH_FILES);
  }

  async failPreview(id: string): Promise<void> {
    await this.write("POST", `${chip(id)}/preview/fail`, {});
  }

  async uploadReviewSample(id: string, file: ResultFile): Promise<void> {
    await this.write("PUT", `${chip(id)}/review-sample`, file, WITH_FILES);
  }

  reviewSampleFile(id: string, version: number): Promise<ShownFile> {
    return this.shownFile(`${chip(id)}/review-sample?version=${version}`);
  }

  /** The organization's own memory answers, which takes its time. */
  runChip(id: string, question: string): Promise<JsonObject> {
    return this.write("POST", `/api/chips/${addressPart(id, "chip")}/run`, { question }, WITH_FILES);
  }

  async correctAnswer(answerId: string, correction: string): Promise<void> {
    await this.write("POST", `/api/answers/${addressPart(answerId, "answer")}/correction`, { correction });
  }

  private async send(path: string, init: RequestInit, { limitMs }: { limitMs?: number } = {}) {
    try {
      return await cloudFetch(this.settings, `${this.baseUrl}${path}`, init, fetch, limitMs);
    } catch (cause) {
      // A cut connection says no more than "fetch failed", and people read this.
      if (!(cause instanceof TypeError)) throw cause;
      throw new Error("The chip registry could not be reached. Try again.", { cause });
    }
  }

  private async read(path: string, options?: { limitMs: number }): Promise<JsonObject> {
    const response = await this.send(path, {}, options);
    if (!response.ok) throw refusal(response.status, path);
    const answer: unknown = await response.json();
    return isObject(answer) ? answer : {};
  }

  private async shownFile(path: string): Promise<ShownFile> {
    return shownFileSchema.parse(await this.read(path, WITH_FILES));
  }

  private async put(method: string, path: string, body: unknown): Promise<void> {
    const response = await this.send(path, jsonRequest(method, body));
    await response.body?.cancel();
    if (!response.ok) throw refusal(response.status, path);
  }

  private async write(
    method: string,
    path: string,
    body: unknown,
    options?: { limitMs: number },
  ): Promise<JsonObject> {
    return this.answered(await this.send(path, jsonRequest(method, body), options));
  }

  private async answered(response: Response): Promise<JsonObject> {
    const text = await response.text();
    const answer = parseJson(text);
    if (response.ok) return isObject(answer) ? answer : {};
    const reason = isObject(answer) && typeof answer.error === "string" ? answer.error : "";
    throw failure(response.status, reason || `Capability registry returned ${response.status}`);
  }
}

const chip = (id: string) => `/api/capabilities/${addressPart(id, "capability")}`;
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** An entry of a kind that this build can't read costs no other one. */
const readable = <Entry>(schema: z.ZodType<Entry>, value: unknown): Entry[] =>
  listOf(value).flatMap((entry) => {
    const read = schema.safeParse(entry);
    return read.success ? [read.data] : [];
  });

function refusal(status: number, path: string): Error {
  return failure(status, `Capability registry returned ${status} for ${path}`);
}

const failure = (status: number, sentence: string) =>
  status < 500 ? new RegistryRefusal(sentence) : new Error(sentence);
