import { z } from "zod";

const name = z.string().min(1);
const time = z.number().int().min(0);

export const brainLogStatusSchema = z.enum(["active", "archived", "superseded", "blocked"]);
export const brainLogOriginSchema = z.enum(["load", "session", "person", "assistant"]);
export const brainLogActionSchema = z.enum([
  "added",
  "updated",
  "replaced",
  "known",
  "refused",
  "blocked",
  "edited",
  "moved",
  "pinned",
  "unpinned",
  "archived",
  "restored",
  "removed",
  "allowed",
  "erased",
  "approved",
  "rejected",
]);

export const brainLogEntryFilterSchema = z
  .object({
    status: brainLogStatusSchema,
    project: name,
    type: name,
    addedBy: brainLogOriginSchema,
    since: time,
    until: time,
    q: name,
    /** Where the page before ended. */
    after: name,
  })
  .partial();
export type BrainLogEntryFilter = z.infer<typeof brainLogEntryFilterSchema>;

export const brainLogEventFilterSchema = z
  .object({
    project: name,
    run: name,
    action: brainLogActionSchema,
    person: name,
    since: time,
    until: time,
    q: name,
    after: name,
  })
  .partial();
export type BrainLogEventFilter = z.infer<typeof brainLogEventFilterSchema>;

export const brainLogRemovalSchema = z.object({
  ids: z.array(name).min(1).max(50),
  reason: z.string().max(500).optional(),
  /** Keys of mails and documents that may not be read again. */
  blockSources: z.array(name).optional(),
  erase: z.boolean().optional(),
  confirm: z.literal("erase").optional(),
});
export type BrainLogRemoval = z.infer<typeof brainLogRemovalSchema>;

/** An entry of the organization's brain, as its log tells it. */
export interface BrainLogEntry {
  id: string;
  title: string;
  body: string;
  type: string;
  /** Of a project or a client brain; null for the whole organization. */
  project: string | null;
  scope: string;
  status: z.infer<typeof brainLogStatusSchema>;
  addedBy: z.infer<typeof brainLogOriginSchema>;
  author: string | null;
  /** ISO 8601. */
  createdAt: string;
  updatedAt: string;
  pinned: boolean;
  canModify: boolean;
  sources: { key: string; kind: "gmail" | "gemini" | "drive"; title: string; date: string; url: string }[];
  /** `stopped` copies of it were kept out since. */
  removed?: { by: string; at: string; stopped: number; reason: string | null } | null;
}

export interface BrainLogEvent {
  id: string;
  action: z.infer<typeof brainLogActionSchema>;
  title: string | null;
  text: string | null;
  detail: Record<string, unknown>;
  actor: { kind: "person" | "load" | "session" | "assistant" | "cleanup"; name: string | null };
  at: string;
  backfilled: boolean;
  memoryId: string | null;
  matchId: string | null;
  sourceKey: string | null;
  runId: string | null;
  project: string | null;
}

/** A mail or document that may not be read again. */
export interface BlockedSource {
  /** A client brain. */
  client: string | null;
  key: string;
  kind: "email" | "document";
  title: string;
  url: string | null;
  /** The removed entry that it belongs to. */
  entry: string | null;
  by: string;
  at: string;
  canModify: boolean;
}

/** Entries that say nearly the same as another one. */
export interface SimilarEntries {
  similar: Pick<BrainLogEntry, "id" | "title" | "project" | "addedBy" | "createdAt">[];
  /** By the key of each of its mails and documents: how many other entries came from there. */
  sourceCounts: Record<string, number>;
}

export interface BrainLogRemovalResult {
  removed?: string[];
  /** `canReturn`: it had no mail or document that could be blocked. */
  erased?: { id: string; canReturn: boolean }[];
  failed?: { id: string; error: string }[];
}

/** What became of a fact that was let in. */
export interface AllowedFact {
  result: "added" | "updated" | "replaced" | "known" | "review";
  /** Of the saved entry. */
  id: string | null;
}
