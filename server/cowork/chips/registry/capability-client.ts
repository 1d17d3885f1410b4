import { z } from "zod";
import { isObject, type JsonObject, parseJson } from "../../../../common/json.js";
import { addressPart } from "../../../lib/plain-name.js";
import { CLOUD_LONG_LIMIT_MS, cloudFetch, jsonRequest } from "../../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../../store/cloud/platform-cloud-config.js";
import {
  type Capability,
  type CapabilityFile,
  capabilityFileSchema,
  capabilitySchema,
} from "./capability.js";

export interface ResultFile {
  contentType: string;
  base64: string;
  /** How long the run took; null for a file that a person uploaded. */
  seconds: number | null;
}

export interface ChipDraft {
  record: { family: string; groupId: string | null; label: string; description?: string | null };
  files: readonly CapabilityFile[];
  sample: { summary: string; input: Record<string, unknown> } | null;
  newChip?: boolean;
  scope?: "platform";
  tools?: readonly string[] | null;
  dependsOn?: string | null;
  baseHash?: string;
}

/** What a test run left, for the reviewer. */
export interface TestRun {
  request: string;
  summary: string;
  files: readonly { path: string; contentType: string; base64: string }[];
}

/** Requests that carry files take as long as a slow line needs for 10 MB. */
const WITH_FILES = { limitMs: CLOUD_LONG_LIMIT_MS };

const versionSchema = z.looseObject({ files: z.array(capabilityFileSchema) });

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
    return listOf(capabilities).flatMap((entry) => {
      const capability = capabilitySchema.safeParse(entry);
      return capability.success ? [capability.data] : [];
    });
  }

  async files(id: string): Promise<CapabilityFile[]> {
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

  async shareRequests(): Promise<unknown[]> {
    return listOf((await this.read("/api/capabilities/share-requests")).requests);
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

  saveDraft(id: string, draft: ChipDraft): Promise<JsonObject> {
    return this.write("PUT", `${chip(id)}/draft`, draft, WITH_FILES);
  }

  async uploadTestRun(id: string, run: TestRun): Promise<void> {
    await this.write("PUT", `${chip(id)}/test-runs`, run, WITH_FILES);
  }

  async testRuns(id: string, version: number): Promise<unknown[]> {
    return listOf((await this.read(`${chip(id)}/test-runs?version=${version}`)).runs);
  }

  testRunFile(id: string, runId: string, n: number): Promise<JsonObject> {
    return this.read(`${chip(id)}/test-runs/${addressPart(runId, "test run")}/file/${n}`, WITH_FILES);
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

  async submissions(): Promise<JsonObject[]> {
    return listOf((await this.read("/api/capabilities/submissions")).submissions).filter(isObject);
  }

  /** The whole record of a version, with its files and the hash that a review names. */
  reviewedVersion(id: string, version: number): Promise<JsonObject> {
    return this.read(`${chip(id)}/files?version=${version}`, WITH_FILES);
  }

  /** With the hash of a review, fails for a version that is another by now. */
  async versionFiles(id: string, version: number, reviewHash?: string): Promise<CapabilityFile[]> {
    const record = await this.reviewedVersion(id, version);
    if (reviewHash !== undefined && record.reviewHash !== reviewHash) {
      throw new Error(`Version ${version} of ${id} has changed since it was reviewed.`);
    }
    const parsed = versionSchema.safeParse(record);
    if (!parsed.success) throw new Error(`The registry's files of ${id} could not be read.`);
    return parsed.data.files;
  }

  previewState(id: string): Promise<JsonObject> {
    return this.read(`${chip(id)}/preview`);
  }

  previewFile(id: string, which: "own" | "review"): Promise<JsonObject> {
    return this.read(`${chip(id)}/preview/file?which=${which}`, WITH_FILES);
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

  reviewSampleFile(id: string, version: number): Promise<JsonObject> {
    return this.read(`${chip(id)}/review-sample?version=${version}`, WITH_FILES);
  }

  /** The organization's own memory answers, which takes its time. */
  runChip(id: string, question: string): Promise<JsonObject> {
    return this.write("POST", `/api/chips/${addressPart(id, "chip")}/run`, { question }, WITH_FILES);
  }

  async correctAnswer(answerId: string, correction: string): Promise<void> {
    await this.write("POST", `/api/answers/${addressPart(answerId, "answer")}/correction`, { correction });
  }

  private send(path: string, init: RequestInit, { limitMs }: { limitMs?: number } = {}): Promise<Response> {
    return cloudFetch(this.settings, `${this.baseUrl}${path}`, init, fetch, limitMs);
  }

  private async read(path: string, options?: { limitMs: number }): Promise<JsonObject> {
    const response = await this.send(path, {}, options);
    if (!response.ok) throw refusal(response.status, path);
    const answer: unknown = await response.json();
    return isObject(answer) ? answer : {};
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
    const response = await this.send(path, jsonRequest(method, body), options);
    const text = await response.text();
    const answer = parseJson(text);
    if (response.ok) return isObject(answer) ? answer : {};
    const reason = isObject(answer) && typeof answer.error === "string" ? answer.error : "";
    throw new Error(reason || `Capability registry returned ${response.status}`);
  }
}

const chip = (id: string) => `/api/capabilities/${addressPart(id, "capability")}`;
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const refusal = (status: number, path: string) =>
  new Error(`Capability registry returned ${status} for ${path}`);
