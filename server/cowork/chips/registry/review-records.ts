import { z } from "zod";

const words = z.string().nullish();
const known = z.string().default("");

/** A version of a chip on its way to being published. */
export const submissionSchema = z.looseObject({
  capabilityId: z.string(),
  version: z.number(),
  /** "submitted" while reviewers have it, "rejected" when they sent it back. */
  status: z.string(),
  versionId: z.union([z.string(), z.number()]).nullish(),
  label: known,
  /** Null for a chip that is meant for every organization. */
  orgId: words,
  /** Whether the viewer wrote it; missing where the registry is too old for edits. */
  mine: z.boolean().optional(),
  /** Names exactly this content: what is published is what was read. */
  reviewHash: known,
  reviewNote: words,
  /** Null for a chip that was never published. */
  publishedVersion: z.number().nullish(),
  tools: z.array(z.string()).nullish(),
  dependsOn: z.array(z.object({ id: z.string(), version: z.number() })).nullish(),
  sampleSummary: words,
  sampleInput: z.record(z.string(), z.unknown()).nullish(),
  reviewSampleType: words,
  /** Why nobody can make a review sample of it. */
  reviewSampleRefusal: words,
});

export type Submission = z.infer<typeof submissionSchema>;

export const savedDraftSchema = z.object({ version: z.number(), reviewHash: z.string() });

export type SavedDraft = z.infer<typeof savedDraftSchema>;

/** An organization's offer to share its chip with all others. */
export const shareRequestSchema = z.looseObject({
  capabilityId: z.string(),
  label: known,
  orgId: words,
  orgName: words,
  family: words,
  note: words,
  /** Where the chip was taken from, when it was. */
  sourceRepo: words,
});

export type ShareRequest = z.infer<typeof shareRequestSchema>;

/** What the author's test of a chip made. */
export const testRunSchema = z.looseObject({
  id: z.string(),
  request: known,
  summary: known,
  files: z.array(z.looseObject({ path: z.string() })).default([]),
});

export type StoredTestRun = z.infer<typeof testRunSchema>;

export const shownFileSchema = z.looseObject({ contentType: z.string(), base64: z.string() });

export type ShownFile = z.infer<typeof shownFileSchema>;
