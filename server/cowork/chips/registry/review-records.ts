import { z } from "zod";

const words = z.string().nullish();
const known = z.string().default("");

/** A version of a chip that isn't published yet. */
export const submissionSchema = z.looseObject({
  capabilityId: z.string(),
  version: z.number(),
  /**
   * "draft" until the author submits the version, "submitted" while it waits for reviewers, "rejected" if they sent it
   * back.
   */
  status: z.string(),
  versionId: z.union([z.string(), z.number()]).nullish(),
  label: known,
  /** Null if the chip is meant for every organization. */
  orgId: words,
  /** Whether the current user wrote the chip. Absent if the registry is too old to support editing. */
  mine: z.boolean().optional(),
  /** Identifies this exact content, so that reviewers only publish what they have read. */
  reviewHash: known,
  reviewNote: words,
  /** Null if the chip was never published. */
  publishedVersion: z.number().nullish(),
  tools: z.array(z.string()).nullish(),
  dependsOn: z.array(z.object({ id: z.string(), version: z.number() })).nullish(),
  sampleSummary: words,
  sampleInput: z.record(z.string(), z.unknown()).nullish(),
  reviewSampleType: words,
  /** Why no review sample can be created. Null if one can be. */
  reviewSampleRefusal: words,
});

export type Submission = z.infer<typeof submissionSchema>;

export const savedDraftSchema = z.object({ version: z.number(), reviewHash: z.string() });

export type SavedDraft = z.infer<typeof savedDraftSchema>;

/** A request by an organization to share its chip with all others. */
export const shareRequestSchema = z.looseObject({
  capabilityId: z.string(),
  label: known,
  orgId: words,
  orgName: words,
  family: words,
  note: words,
  /** The repository that the chip comes from, if any. */
  sourceRepo: words,
});

export type ShareRequest = z.infer<typeof shareRequestSchema>;

/** The result of a test run by the chip's author. */
export const testRunSchema = z.looseObject({
  id: z.string(),
  request: known,
  summary: known,
  files: z.array(z.looseObject({ path: z.string() })).default([]),
});

export type StoredTestRun = z.infer<typeof testRunSchema>;

export const shownFileSchema = z.looseObject({ contentType: z.string(), base64: z.string() });

export type ShownFile = z.infer<typeof shownFileSchema>;
