/*
 * Defines the procedures for browsing, editing, testing and publishing chips, and for running
 * department chips. Most handlers check their input, pick a registry client from the config and
 * pass the call on. There are two clients: the general one, and the one of the organization, which
 * serves department chips and feature switches. Some list queries answer with an empty list when
 * there is no client, while changes go through a helper that throws instead. Drafts and review
 * samples also involve state outside the registry, so a saved draft is noted after the save.
 */
import { z } from "zod";
import { missingAppWorkflows } from "../../common/cowork/app-workflows.js";
import { CHIP_FAMILIES, CHIP_ID, RESULT_CONTENT_TYPES } from "../../common/cowork/chip-package.js";
import { MAX_CHIP_QUESTION } from "../../common/field-limits.js";
import { withoutTrailingSlashes } from "../../common/without-end.js";
import { errorMessage } from "../lib/log.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import { RpcError } from "../lib/rpc-error.js";
import { orgPagesUrl } from "../store/cloud/platform-cloud-config.js";
import { noCloud } from "../store/cloud/require-cloud.js";
import { type CatalogGroup, groupCatalog } from "./chips/catalog.js";
import { listFeatures } from "./chips/features.js";
import type { CapabilityClient } from "./chips/registry/capability-client.js";
import { getCapabilityClient, getOrgCapabilityClient } from "./chips/registry/clients.js";
import { saveDraft } from "./chips/save-draft.js";
import { previewOf, startPreviewRun } from "./chips/unattended/preview.js";
import { makeReviewSample, noteSavedDraft, reviewSampleStatus } from "./chips/unattended/review-sample.js";
import type { CoworkContext } from "./context.js";

const { router, procedure } = createProcedureKit<CoworkContext>();

type Config = Pick<CoworkContext, "config">;

const NO_REGISTRY = "Cloud sync is not configured, so the chip registry cannot be edited.";

/**
 * Turns a missing client into an error, so that callers can use the result without a check.
 * Queries that should still work without a cloud call `getCapabilityClient` directly.
 */
function registryOf({ config }: Config): CapabilityClient {
  const client = getCapabilityClient(config);
  if (client) return client;
  throw noCloud(config, NO_REGISTRY);
}

/**
 * Returns the registry in which a chip or a feature is switched on or off. For a feature, this is the registry of the
 * organization that the user has switched to.
 */
function switchableRegistry({ config }: Config, family: "feature" | undefined): CapabilityClient {
  // Without a family, the switch belongs to an ordinary chip and uses the general registry. The
  // input schema allows no family but "feature" here.
  if (!family) return registryOf({ config });
  const client = getOrgCapabilityClient(config);
  if (client) return client;
  throw noCloud(config, NO_REGISTRY);
}

/**
 * Differs from `registryOf` in both the client and the error: its message is about department
 * chips, because running one and correcting its answer are what use it.
 */
function orgRegistryOf({ config }: Config): CapabilityClient {
  const client = getOrgCapabilityClient(config);
  if (client) return client;
  const sentence = "This organization's brain is not connected, so its department chips cannot run.";
  throw new RpcError("PRECONDITION_FAILED", sentence);
}

const OK = { ok: true } as const;

const text = z.string();
const words = text.min(1);
const id = z.object({ id: text });
/**
 * The procedures for drafts, test runs, previews and review samples use this stricter id and
 * refuse one that doesn't match `CHIP_ID`. Those that extend plain `id` accept any string.
 */
const safeId = z.object({
  id: text.regex(CHIP_ID, "Letters, numbers, hyphens and underscores only."),
});
const version = z.number().int().min(1);
const note = text.max(1_000).optional();
/**
 * Trims before it measures, so a question of spaces is refused as empty and surrounding spaces
 * don't count towards the maximum. Corrections of an answer follow the same rule.
 */
const question = text.trim().min(1).max(MAX_CHIP_QUESTION);
/**
 * Taken from the shared list, so a family added there is accepted by the catalog, the library and
 * drafts alike. "department" isn't part of what drafts accept; the catalog adds it itself.
 */
const families = CHIP_FAMILIES.map((family) => family.id);

/**
 * `groupId` and `sample` may be null but not left out, so the caller has to say that there is
 * none. `tools` and `dependsOn` may be either, and `saveDraft` receives null and undefined as they
 * were sent.
 */
const draft = safeId.extend({
  record: z.object({
    family: z.enum(families),
    groupId: text.nullable(),
    label: text.trim().min(1),
    description: text.nullable().optional(),
  }),
  files: z.array(z.object({ path: words, content: text })),
  sample: z.object({ summary: text.trim().min(1), input: z.record(text, z.unknown()) }).nullable(),
  newChip: z.boolean().optional(),
  scope: z.literal("platform").optional(),
  tools: z.array(text).nullable().optional(),
  dependsOn: text.nullable().optional(),
  baseHash: words.optional(),
});

/** An answer from a department's memory. */
const departmentAnswer = z.object({
  answerId: z.string(),
  answer: z.string(),
  dataAsOf: z
    .string()
    .nullish()
    .transform((date) => date ?? ""),
  definitions: z
    .array(z.string())
    .nullish()
    .transform((words) => words ?? []),
});

export const capabilitiesRouter = router({
  catalog: procedure
    .input(z.object({ family: z.enum([...families, "department"]) }))
    .query(async ({ ctx, input: { family } }) => {
      // Department chips are listed from the organization's registry, and the other families from
      // the general one.
      const client = (family === "department" ? getOrgCapabilityClient : getCapabilityClient)(ctx.config);
      let failure: string | null = null;
      // A failed read is kept as a message instead of failing the query, so the page can still
      // show something. No client gives `available` false, `hasCloud` false and no failure. A
      // failed read gives `available` false, `hasCloud` true and the message. An empty registry
      // still counts as available, because an empty array is truthy.
      const chips = await client?.list(family).catch((error: unknown) => {
        failure = errorMessage(error);
        return null;
      });
      // Compares the app's own workflows with what the registry returned. After a failed read it
      // compares with an empty list. The result goes after the registry's groups.
      const own: CatalogGroup[] = family === "marketing" ? missingAppWorkflows(chips ?? []) : [];
      return {
        groups: [...groupCatalog(chips ?? []), ...own],
        available: Boolean(chips),
        hasCloud: client !== null,
        /** Why the registry couldn't be read. The list then has only the app's own chips. */
        failure,
      };
    }),
  runDepartmentChip: procedure
    .input(z.object({ id: words, question }))
    .mutation(async ({ ctx, input }) =>
      departmentAnswer.parse(await orgRegistryOf(ctx).runChip(input.id, input.question)),
    ),
  correctAnswer: procedure
    .input(z.object({ answerId: text.regex(/^[0-9a-f]{32}$/), correction: question }))
    .mutation(async ({ ctx, input }) => {
      // The schema admits an answer id of exactly 32 lower-case hexadecimal digits, so other text
      // is refused before the registry is called.
      await orgRegistryOf(ctx).correctAnswer(input.answerId, input.correction);
      return OK;
    }),
  library: procedure.input(z.object({ family: z.enum(families) })).query(async ({ ctx, input }) => {
    const client = getCapabilityClient(ctx.config);
    // Without a client the list is empty. Unlike in `catalog`, a failed read makes the whole query
    // fail.
    return { capabilities: (await client?.list(input.family)) ?? [] };
  }),
  pagesBase: procedure.query(({ ctx }) => {
    const url = orgPagesUrl(ctx.config);
    // The `&&` passes a missing URL through unchanged, so `withoutTrailingSlashes` runs only on a
    // real one.
    return { base: url && withoutTrailingSlashes(url) };
  }),
  features: procedure.query(({ ctx }) => listFeatures(ctx.config)),

  shareRequests: procedure.query(async ({ ctx }) => {
    const client = getCapabilityClient(ctx.config);
    return { requests: (await client?.shareRequests()) ?? [] };
  }),
  requestShare: procedure
    .input(id.extend({ note: text.trim().max(1_000).optional() }))
    .mutation(async ({ ctx, input }) => {
      await registryOf(ctx).requestShare(input.id, input.note);
      return OK;
    }),
  decideShare: procedure.input(id.extend({ approve: z.boolean(), note })).mutation(async ({ ctx, input }) => {
    await registryOf(ctx).decideShare(input.id, input.approve, input.note);
    return OK;
  }),
  setSunset: procedure
    .input(id.extend({ sunsetAt: text.nullable(), note }))
    .mutation(async ({ ctx, input }) => {
      // `sunsetAt` must be sent, if only as null. The schema takes any string and doesn't check
      // that it is a date.
      await registryOf(ctx).setSunset(input.id, input.sunsetAt, input.note);
      return OK;
    }),
  setEnabled: procedure
    .input(
      id.extend({
        enabled: z.boolean(),
        level: z.enum(["org", "user"]).default("org"),
        family: z.literal("feature").optional(),
      }),
    )
    .mutation(async ({ ctx, input }) => {
      // `level` is "org" when the caller leaves it out, so a switch for one user has to be asked
      // for explicitly.
      await switchableRegistry(ctx, input.family).setEnabled(input.id, input.enabled, input.level);
      return OK;
    }),
  setReview: procedure
    .input(id.extend({ verdict: z.enum(["keep", "improve", "remove"]).nullable() }))
    .mutation(async ({ ctx, input }) => {
      await registryOf(ctx).patch(input.id, { reviewVerdict: input.verdict });
      return OK;
    }),
  setDeleted: procedure.input(id.extend({ deleted: z.boolean() })).mutation(async ({ ctx, input }) => {
    await registryOf(ctx).patch(input.id, { deleted: input.deleted });
    return OK;
  }),
  reorder: procedure.input(z.object({ ids: z.array(text).min(1) })).mutation(async ({ ctx, input }) => {
    // The schema refuses an empty list but doesn't look for duplicate ids.
    await registryOf(ctx).setOrder(input.ids);
    return OK;
  }),

  submissions: procedure.query(async ({ ctx }) => ({
    submissions: (await getCapabilityClient(ctx.config)?.submissions()) ?? [],
  })),
  versionFiles: procedure
    // The page's cache uses the hash to tell two saves of the same version apart. The server ignores it.
    .input(id.extend({ version, reviewHash: text.optional() }))
    .query(({ ctx, input }) => registryOf(ctx).reviewedVersion(input.id, input.version)),
  testRuns: procedure
    .input(safeId.extend({ version }))
    .query(async ({ ctx, input }) => ({ runs: await registryOf(ctx).testRuns(input.id, input.version) })),
  testRunFile: procedure
    .input(safeId.extend({ runId: text.regex(/^[A-Za-z0-9-]+$/), n: z.number().int().min(0) }))
    .query(({ ctx, input }) => registryOf(ctx).testRunFile(input.id, input.runId, input.n)),
  saveDraft: procedure.input(draft).mutation(async ({ ctx, input: { id: chipId, ...chip } }) => {
    // The id is split off from the other fields, because `saveDraft` takes it as a separate
    // argument.
    const saved = await saveDraft(registryOf(ctx), chipId, chip);
    // Runs only after the save has succeeded, and with the version that the save returned. A
    // failed save therefore leaves nothing noted.
    noteSavedDraft(chipId, saved.version);
    return saved;
  }),

  preview: procedure.input(safeId).query(({ ctx, input }) => previewOf(registryOf(ctx), input.id)),
  previewFile: procedure
    .input(safeId.extend({ which: z.enum(["own", "review"]) }))
    .query(({ ctx, input }) => registryOf(ctx).previewFile(input.id, input.which)),
  makePreview: procedure
    .input(safeId)
    .mutation(async ({ ctx, input }) => ({ result: await startPreviewRun(registryOf(ctx), input.id) })),
  makeReviewSample: procedure.input(safeId.extend({ version })).mutation(async ({ ctx, input }) => {
    // The answer says only that the work was started. Progress is asked for with
    // `reviewSampleStatus`, which needs the chip's id but no registry.
    await makeReviewSample(registryOf(ctx), input.id, input.version);
    return { started: true } as const;
  }),
  reviewSampleStatus: procedure.input(safeId).query(({ input }) => reviewSampleStatus(input.id)),
  uploadReviewSample: procedure
    .input(
      safeId.extend({
        contentType: z.enum(RESULT_CONTENT_TYPES),
        base64: words,
      }),
    )
    .mutation(async ({ ctx, input: { id: chipId, ...file } }) => {
      // `seconds` comes after the spread and isn't in the schema, so a caller can't set it for an
      // uploaded file.
      await registryOf(ctx).uploadReviewSample(chipId, { ...file, seconds: null });
      return OK;
    }),
  reviewSampleFile: procedure
    .input(safeId.extend({ version }))
    .query(({ ctx, input }) => registryOf(ctx).reviewSampleFile(input.id, input.version)),

  submitDraft: procedure.input(id).mutation(async ({ ctx, input }) => {
    await registryOf(ctx).submit(input.id);
    return OK;
  }),
  publishSubmission: procedure.input(id.extend({ reviewHash: words })).mutation(async ({ ctx, input }) => {
    // Names what to publish by the hash of the reviewed content, not by a version number.
    // `rejectSubmission` sends the hash too.
    await registryOf(ctx).publishVersion(input.id, input.reviewHash);
    return OK;
  }),
  rejectSubmission: procedure
    .input(
      id.extend({
        note: text.trim().min(1, "Say why, so the author can act on it."),
        reviewHash: words,
      }),
    )
    .mutation(async ({ ctx, input }) => {
      await registryOf(ctx).reject(input.id, input.note, input.reviewHash);
      return OK;
    }),
});
