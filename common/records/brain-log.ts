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
    /** Where the previous page ended. */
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
  /** Keys of e-mails and documents that must not be read again. */
  blockSources: z.array(name).optional(),
  erase: z.boolean().optional(),
  confirm: z.literal("erase").optional(),
});
export type BrainLogRemoval = z.infer<typeof brainLogRemovalSchema>;

/** An entry in the organization's brain, as its log shows it. */
export interface BrainLogEntry {
  id: string;
  title: string;
  body: string;
  type: string;
  /** The project or the client brain that the entry belongs to. Null for the whole organization. */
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
  /** Who removed the entry and when. `stopped` is the number of copies that have been kept out since then. */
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

/** An e-mail or document that must not be read again. */
export interface BlockedSource {
  /** The client brain for which the source is blocked. Null for the whole organization. */
  client: string | null;
  key: string;
  kind: "email" | "document";
  title: string;
  url: string | null;
  /** The id of the removed entry that came from this e-mail or document. Null if there is none. */
  entry: string | null;
  by: string;
  at: string;
  canModify: boolean;
}

/** Entries that say almost the same as another one. */
export interface SimilarEntries {
  similar: Pick<BrainLogEntry, "id" | "title" | "project" | "addedBy" | "createdAt">[];
  /** For each of the entry's e-mails and documents, by key: how many other entries came from it. */
  sourceCounts: Record<string, number>;
}

export interface BrainLogRemovalResult {
  removed?: string[];
  /** `canReturn` means that the same fact may be added again, because there was no e-mail or document to block. */
  erased?: { id: string; canReturn: boolean }[];
  failed?: { id: string; error: string }[];
}

/** The result of allowing a fact that had been kept out. */
export interface AllowedFact {
  result: "added" | "updated" | "replaced" | "known" | "review";
  /** The id of the saved entry. */
  id: string | null;
}
