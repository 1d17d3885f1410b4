import { z } from "zod";

const name = z.string().min(1);
const date = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);
const week = z.number().int().positive().nullable();

export const scopeMilestoneSchema = z.object({
  id: name,
  name,
  /** Numbers of weeks. Week 1 is the one in which the project starts. */
  startWeek: week,
  endWeek: week,
  start: date.nullable(),
  due: date.nullable(),
  /** Whether a person set the dates. Then a new project start doesn't change them. */
  manualDates: z.boolean().optional(),
  sourceRef: name,
});
export type ScopeMilestone = z.infer<typeof scopeMilestoneSchema>;

/** A piece of work that the contract includes. */
export const scopeItemSchema = z.object({
  id: name,
  title: name,
  description: z.string(),
  milestoneId: name,
  sourceRef: name,
  /** Whether the document really says this at `sourceRef`. */
  sourceVerified: z.boolean(),
});
export type ScopeItem = z.infer<typeof scopeItemSchema>;

export const scopeExclusionSchema = z.object({ id: name, text: name, sourceRef: name });

/** What was agreed with the client, after a person's review. */
export const scopeDocumentSchema = z.object({
  milestones: z.array(scopeMilestoneSchema),
  items: z.array(scopeItemSchema),
  exclusions: z.array(scopeExclusionSchema),
  /** How the document describes its schedule. Null if every milestone has dates. */
  dateNote: z.string().nullable(),
  projectStart: date.nullable(),
  projectEnd: date.nullable(),
});
export type ScopeDocument = z.infer<typeof scopeDocumentSchema>;

/** "suggest": a person confirms each link. "flag": the team cloud links and flags work by itself. */
export const scopeMatchModeSchema = z.enum(["suggest", "flag"]);
export type ScopeMatchMode = z.infer<typeof scopeMatchModeSchema>;

export const scopeRecordSchema = z.object({
  id: z.string(),
  projectSlug: z.string(),
  status: z.enum(["active", "archived"]),
  fileName: z.string(),
  docR2Key: z.string(),
  doc: scopeDocumentSchema,
  version: z.number().int().positive(),
  matchMode: scopeMatchModeSchema,
  savedBy: z.string(),
  savedAt: name,
});
export type ScopeRecord = z.infer<typeof scopeRecordSchema>;

/** Work that belongs to an item of the scope. */
export const scopeLinkSchema = z.object({
  id: z.string(),
  scopeId: z.string(),
  itemId: z.string(),
  kind: z.enum(["card", "commit", "pr"]),
  ref: z.string(),
  title: z.string(),
  prState: z.string().nullable(),
  source: z.enum(["match", "manual", "flag", "carry"]),
  createdBy: z.string(),
  createdAt: name,
});
export type ScopeLink = z.infer<typeof scopeLinkSchema>;

/** Work that seems to be outside the scope, or partly outside. */
export const scopeFlagSchema = z.object({
  id: z.string(),
  scopeId: z.string(),
  kind: z.enum(["card", "commit", "pr", "prompt"]),
  ref: z.string(),
  title: z.string(),
  builtAt: z.string(),
  reason: z.string(),
  exclusionId: z.string().nullable(),
  partialItemId: z.string().nullable(),
  state: z.enum(["open", "in_scope", "out_confirmed", "dismissed"]),
  resolvedItemId: z.string().nullable(),
  resolvedBy: z.string().nullable(),
  resolvedAt: z.string().nullable(),
  createdAt: name,
});
export type ScopeFlag = z.infer<typeof scopeFlagSchema>;

export const scopeStatusSchema = z.object({
  items: z.record(z.string(), z.enum(["not_started", "in_progress", "complete"])),
  milestones: z.record(z.string(), z.enum(["behind", "at_risk", "on_track", "done", "no_dates"])),
  project: z.enum(["behind", "at_risk", "on_track", "no_dates"]),
  today: z.string(),
});

export const scopeStateSchema = z.object({
  scope: scopeRecordSchema.nullable(),
  links: z.array(scopeLinkSchema),
  flags: z.array(scopeFlagSchema),
  /** Links to items that the newest version of the scope no longer has. */
  unassignedLinks: z.array(scopeLinkSchema),
  status: scopeStatusSchema.optional(),
});
export type ScopeState = z.infer<typeof scopeStateSchema>;

/** How a piece of work relates to the scope. */
export const scopeMatchSchema = z.object({
  verdict: z.enum(["in", "partial", "out", "no_scope"]),
  /** The best match first. */
  itemIds: z.array(z.string()),
  exclusionId: z.string().nullable(),
  reason: z.string(),
});
export type ScopeMatch = z.infer<typeof scopeMatchSchema>;
