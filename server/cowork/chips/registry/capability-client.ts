/*
 * Sends requests to the team's chip registry and checks what comes back. Calls go through `ask`,
 * directly or by way of `read`, `write` and `put`, which differ in the answer they accept: `read`
 * needs an object, `write` also takes an empty answer, and `put` ignores it. Lists lose their
 * unreadable entries, while a single record that can't be read makes the call throw. The client
 * keeps nothing but its address and token, so each call asks the registry again.
 */
import { z } from "zod";
import type { ChipDraft, ChipFile } from "../../../../common/cowork/chip-package.js";
import { type JsonObject, numberOf } from "../../../../common/json.js";
import { addressPart } from "../../../lib/plain-name.js";
import {
  ANYTHING,
  type AnswerShape,
  anObject,
  anObjectOrNothing,
} from "../../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_LONG_LIMIT_MS, type CloudRequest } from "../../../store/cloud/ask-cloud.js";
import {
  CloudError,
  type DescribeRefusal,
  describeRefusal,
  isRefusal,
  isSilence,
  reasonOr,
} from "../../../store/cloud/cloud-error.js";
import { makeOnce } from "../../../store/cloud/make-once.js";
import type { CloudAccess } from "../../../store/context.js";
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
  /** How many seconds the run that created the file took. Null if a user uploaded the file. */
  seconds: number | null;
}

/** Waits longer for requests with files, because 10 MB take a while over a slow connection. */
const WITH_FILES = { silenceMs: CLOUD_LONG_LIMIT_MS };

/**
 * `reviewHash` may be absent, so callers that depend on it must compare it themselves, as
 * `versionFiles` does.
 */
const versionSchema = z.looseObject({
  files: z.array(capabilityFileSchema),
  reviewHash: z.string().nullish(),
});

/** A version's files, and the hash by which reviews refer to this content. */
export type ReviewedVersion = z.infer<typeof versionSchema>;

/** The team's registry of skills. Its errors have the registry's own messages. */
export class CapabilityClient {
  private readonly access: CloudAccess;

  constructor(workersUrl: string, apiToken: string) {
    this.access = { workersUrl, apiToken };
  }

  get workersUrl(): string {
    return this.access.workersUrl;
  }

  async list(family: string): Promise<Capability[]> {
    // Encodes the family, because a character such as `&` would otherwise end the value and start
    // another parameter.
    const { capabilities } = await this.read(`/api/capabilities?family=${encodeURIComponent(family)}`);
    return readable(capabilitySchema, capabilities);
  }

  async files(id: string): Promise<ChipFile[]> {
    return versionSchema.parse(await this.read(`${chip(id)}/files`, WITH_FILES)).files;
  }

  async publish(entries: readonly unknown[]): Promise<number> {
    const json = { capabilities: entries };
    // Replaces the general refusal text, because `ask` spreads the request after its own
    // `explain`.
    const explain: DescribeRefusal = (status) => `Capability publish returned ${status}`;
    const request = { method: "PUT", json, ...WITH_FILES, explain };
    // An empty answer or one without a count gives 0, so 0 doesn't prove that nothing was
    // published.
    return numberOf((await this.ask("/api/capabilities", anObjectOrNothing(), request))?.count) ?? 0;
  }

  setEnabled(id: string, enabled: boolean, level: "org" | "user" = "org"): Promise<void> {
    return this.put("PUT", `${chip(id)}/state`, { enabled, level });
  }

  async shareRequests(): Promise<ShareRequest[]> {
    return readable(shareRequestSchema, (await this.read("/api/capabilities/share-requests")).requests);
  }

  async requestShare(id: string, note?: string): Promise<void> {
    await this.write("POST", `${chip(id)}/share-request`, { note }, { doneBy: [409] });
  }

  async decideShare(id: string, approve: boolean, note?: string): Promise<void> {
    await this.write("POST", `${chip(id)}/share-decision`, { approve, note }, { doneBy: [404, 409] });
  }

  async setSunset(id: string, sunsetAt: string | null, note?: string): Promise<void> {
    // A null `sunsetAt` is sent as null, whereas a missing `note` is left out of the JSON.
    await this.write("POST", `${chip(id)}/sunset`, { sunsetAt, note });
  }

  async features(): Promise<unknown[]> {
    // The entries aren't checked against a schema, so callers must examine each one before using
    // it.
    return listOf((await this.read("/api/capabilities/features")).features);
  }

  patch(id: string, fields: { reviewVerdict: string | null } | { deleted: boolean }): Promise<void> {
    return this.put("PATCH", chip(id), fields);
  }

  setOrder(ids: readonly string[]): Promise<void> {
    return this.put("PUT", "/api/capabilities/order", { ids });
  }

  async saveDraft(id: string, draft: ChipDraft): Promise<SavedDraft> {
    // `write` turns an empty answer into `{}`, which fails here, so a save without a version and
    // hash is never reported as done. The next save passes the returned `reviewHash` as its
    // `baseHash`.
    return savedDraftSchema.parse(await this.write("PUT", `${chip(id)}/draft`, draft, WITH_FILES));
  }

  async uploadTestRun(id: string, run: TestRun): Promise<void> {
    // The body is a finished JSON blob and not a `json` value, so the content type is set here.
    const headers = { "content-type": "application/json" };
    const request = { method: "PUT", headers, body: await testRunBody(run), ...WITH_FILES };
    await this.ask(`${chip(id)}/test-runs`, ANYTHING, request);
  }

  async testRuns(id: string, version: number): Promise<StoredTestRun[]> {
    return readable(testRunSchema, (await this.read(`${chip(id)}/test-runs?version=${version}`)).runs);
  }

  testRunFile(id: string, runId: string, n: number): Promise<ShownFile> {
    return this.shownFile(`${chip(id)}/test-runs/${addressPart(runId, "test run")}/file/${n}`);
  }

  async submit(id: string): Promise<void> {
    await this.write("POST", `${chip(id)}/submit`, {}, { doneBy: [409] });
  }

  /**
   * Publishes a version. If the response was lost, the version counts as published once it is no longer among the
   * submissions.
   */
  async publishVersion(id: string, reviewHash: string): Promise<void> {
    // The key includes the hash, so publishing changed content of the same chip counts as a
    // separate action.
    await makeOnce(this.access, {
      dedupeKey: ["chip version", id, reviewHash],
      make: () => this.write("POST", `${chip(id)}/publish`, { reviewHash }),
      // Null means that the version was not found to be published, because the chip still waits
      // among the submissions. The empty object only says that it was; nobody reads its content.
      find: async () =>
        (await this.submissions()).some(({ capabilityId }) => capabilityId === id) ? null : {},
    });
  }

  async reject(id: string, note: string, reviewHash: string): Promise<void> {
    await this.write("POST", `${chip(id)}/reject`, { note, reviewHash });
  }

  async submissions(): Promise<Submission[]> {
    return readable(submissionSchema, (await this.read("/api/capabilities/submissions")).submissions);
  }

  async reviewedVersion(id: string, version: number): Promise<ReviewedVersion> {
    // Uses `safeParse` so that the error names the chip instead of listing schema details.
    const record = versionSchema.safeParse(
      await this.read(`${chip(id)}/files?version=${version}`, WITH_FILES),
    );
    if (!record.success) throw new Error(`The registry's files of ${id} could not be read.`);
    return record.data;
  }

  /** Returns a version's files. Throws if `reviewHash` is given and the version has changed since that review. */
  async versionFiles(id: string, version: number, reviewHash?: string): Promise<ChipFile[]> {
    const record = await this.reviewedVersion(id, version);
    // Without a `reviewHash` argument nothing is compared. With one, a record that has no hash is
    // refused too: "abc" against null doesn't match.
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

  /** Reserves a chip's preview, so that only one machine creates it. */
  async claimPreview(id: string): Promise<"claimed" | "busy"> {
    try {
      await this.put("POST", `${chip(id)}/preview/claim`);
      return "claimed";
    } catch (error) {
      // Only a 409 means that another machine has the preview. Other errors go to the caller,
      // including a lost answer, after which the claim may exist all the same.
      if (isRefusal(error, 409)) return "busy";
      throw error;
    }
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

  /** Asks a department chip a question. It answers from the organization's memory, which takes a while. */
  runChip(id: string, question: string): Promise<JsonObject> {
    // No files are sent here. `WITH_FILES` is used for its longer wait, because the answer can
    // take a while.
    return this.write("POST", `/api/chips/${addressPart(id, "chip")}/run`, { question }, WITH_FILES);
  }

  async correctAnswer(answerId: string, correction: string): Promise<void> {
    await this.write("POST", `/api/answers/${addressPart(answerId, "answer")}/correction`, { correction });
  }

  private async ask<T>(path: string, answer: AnswerShape<T>, request: CloudRequest = {}): Promise<T> {
    try {
      // The `await` is needed, because a promise returned directly would reject outside this
      // `try`. `DESCRIBE_REFUSAL` is defined below the class, which works as long as no request is
      // made while the module still loads.
      return await askCloud(this.access, path, answer, { explain: DESCRIBE_REFUSAL, ...request });
    } catch (error) {
      // Refusals and foreign errors pass through unchanged, as do the errors that `isSilence`
      // recognizes. Only the remaining "silent" ones get the registry's own sentence.
      if (!(error instanceof CloudError) || error.trouble !== "silent" || isSilence(error)) throw error;
      // Carried over to the new error, because callers need it to tell a request that never
      // arrived from one that may have taken effect.
      const { mayHaveHappened } = error;
      const sentence = "The chip registry could not be reached. Try again.";
      throw new CloudError("silent", sentence, { mayHaveHappened });
    }
  }

  private read(path: string, request?: CloudRequest): Promise<JsonObject> {
    return this.ask(path, anObject(), request);
  }

  private async shownFile(path: string): Promise<ShownFile> {
    return shownFileSchema.parse(await this.read(path, WITH_FILES));
  }

  private async put(method: string, path: string, json?: unknown): Promise<void> {
    // `claimPreview` gives no `json`, so it is undefined there.
    await this.ask(path, ANYTHING, { method, json });
  }

  private async write(
    method: string,
    path: string,
    json: unknown,
    request?: CloudRequest,
  ): Promise<JsonObject> {
    // `method` and `json` come last, so `request` can add options but can't replace these two. The
    // fallback lets callers read fields without a null check.
    return (await this.ask(path, anObjectOrNothing(), { ...request, method, json })) ?? {};
  }
}

/** Returns the registry's reason for a refusal. Without a reason, returns the general message that all screens use. */
const DESCRIBE_REFUSAL = reasonOr((status) => describeRefusal(status, null));

const chip = (id: string) => `/api/capabilities/${addressPart(id, "capability")}`;
/**
 * A missing or malformed list reads as an empty one, so callers can't tell it from a registry that
 * has no entries.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Skips entries that this version of the app can't read, so that the others still appear. */
const readable = <Entry>(schema: z.ZodType<Entry>, value: unknown): Entry[] =>
  listOf(value).flatMap((entry) => {
    // `flatMap` joins the small arrays, so an empty one drops its entry: of three entries with one
    // unreadable, two remain in their order.
    const read = schema.safeParse(entry);
    return read.success ? [read.data] : [];
  });
