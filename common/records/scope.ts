import { z } from "zod";

const name = z.string().min(1);
const date = z.string().regex(/^\d{4}-\d{2}-\d{2}$/);
const week = z.number().int().positive().nullable();

export const scopeMilestoneSchema = z.object({
  id: name,
  name,
  /** Weeks from the project's start on, which is in week 1. */
  startWeek: week,
  endWeek: week,
  start: date.nullable(),
  due: date.nullable(),
  /** Set by a person: a new project start leaves these dates alone. */
  manualDates: z.boolean().optional(),
  sourceRef: name,
});
export type ScopeMilestone = z.infer<typeof scopeMilestoneSchema>;

/** A contracted piece of work. */
export const scopeItemSchema = z.object({
  id: name,
  title: name,
  description: z.string(),
  milestoneId: name,
  sourceRef: name,
  /** Whether the document really says so there. */
  sourceVerified: z.boolean(),
});
export type ScopeItem = z.infer<typeof scopeItemSchema>;

export const scopeExclusionSchema = z.object({ id: name, text: name, sourceRef: name });

/** What was agreed with the client, as a person reviewed it. */
export const scopeDocumentSchema = z.object({
  milestones: z.array(scopeMilestoneSchema),
  items: z.array(scopeItemSchema),
  exclusions: z.array(scopeExclusionSchema),
  /** How the document states its schedule; null when every milestone has its dates. */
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

/** Work that belongs to an item. */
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

/** Work that was judged to lie outside the scope, or partly outside. */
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
  /** Links whose item a newer version of the scope no longer has. */
  unassignedLinks: z.array(scopeLinkSchema),
  status: scopeStatusSchema.optional(),
});
export type ScopeState = z.infer<typeof scopeStateSchema>;

/** Where a piece of work stands towards the scope. */
export const scopeMatchSchema = z.object({
  verdict: z.enum(["in", "partial", "out", "no_scope"]),
  /** The best one first. */
  itemIds: z.array(z.string()),
  exclusionId: z.string().nullable(),
  reason: z.string(),
});
export type ScopeMatch = z.infer<typeof scopeMatchSchema>;
