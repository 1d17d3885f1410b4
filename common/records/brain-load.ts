import { z } from "zod";
import { AGENT_IDS } from "../agent-ids.js";

/** Names a client's brain, and its folder on this machine. */
export const clientSlugSchema = z.string().regex(/^[a-z0-9-]{1,64}$/, "Invalid client slug");

export const loadAgentSchema = z.object({
  agentId: z.enum(AGENT_IDS),
  model: z.string().nullable(),
});
export type LoadAgent = z.infer<typeof loadAgentSchema>;

const texts = z.array(z.string());

/** What is read into one client's brain, and how. */
export const brainLoadProfileSchema = z.object({
  /** Empty for a setup that was never saved. */
  clientSlug: z.union([clientSlugSchema, z.literal("")]),
  clientName: z.string().min(1),
  sources: z.object({
    /** Without folders the notes of all meetings. */
    geminiNotes: z.object({ enabled: z.boolean(), folderIds: texts }),
    drive: z.object({ folderIds: texts, fileIds: texts }),
    /** Without labels the whole mailbox. */
    gmail: z.object({ labelIds: texts, query: z.string() }),
  }),
  /** The client's mail domains and addresses. */
  domains: texts,
  agent: loadAgentSchema,
  schedule: z.enum(["manual", "daily", "weekly"]),
  /** The oldest day that a source is read from at first. */
  backfillFrom: z.string().regex(/^\d{4}-\d{2}-\d{2}$/),
  /** The most items that one run hands to the agent. */
  itemCap: z.number().int().min(1),
  /** The department whose entries these become; null for the whole organization. */
  saveTo: z.string().nullable(),
  /** The address of the team cloud that it was saved for. Nothing runs by itself for another organization's. */
  cloud: z.string().optional(),
});
export type BrainLoadProfile = z.infer<typeof brainLoadProfileSchema>;

export type BrainLoadKind = "gemini" | "drive" | "gmail";
export type BrainLoadTrigger = "manual" | "schedule" | "catch-up";

/** What came of a run, as its record in the team cloud tells it. */
export interface BrainLoadCounts {
  scanned: number;
  /** By reason. */
  skipped: Record<string, number>;
  sentToLlm: number;
  created: number;
  updated: number;
  superseded: number;
  noop: number;
  /** Facts that did not stand up to the check, by reason. */
  dropped: Record<string, number>;
  /** `item` is a source's key, a whole source, or "app", "agent", "brain" or "profile", or a domain that was left out. */
  failed: { item: string; reason: string }[];
}

/** A fact of an item with what became of it, as "ADD", "NOOP:blocked" or "dropped:<reason>". */
export interface BrainLoadOutcome {
  title: string;
  outcome: string;
}

/** What a run did with one item. */
export interface BrainLoadItemLine {
  runId: string;
  key: string;
  title: string;
  /** "done", "failed:<reason>", "failed-permanent" or "skipped:<reason>". */
  status: string;
  entries: BrainLoadOutcome[];
  /** Why it failed, in words. */
  reason?: string;
  kind?: BrainLoadKind;
  modifiedAt?: number;
  /** Only the beginning of its text was read. */
  truncated?: boolean;
  /** The address of the team cloud that the run was for. Another organization's is not told of it. */
  cloud?: string;
}

/** A run as the team cloud records it. */
export interface BrainRun {
  id: string;
  clientSlug: string;
  /** ISO 8601. */
  startedAt: string;
  status: "running" | "done" | "failed" | "undone";
  runnerName: string;
  /** The department whose entries it made; null for the whole organization. */
  groupId: string | null;
  groupName: string | null;
  /** Of this user, on whichever machine. */
  mine: boolean;
  counts: BrainLoadCounts | null;
}

export interface ClientBrain {
  slug: string;
  name: string;
  /** Slugs. */
  projects: string[];
}

export interface RunFact {
  id: string;
  action: string;
  memoryId: string | null;
  matchId: string | null;
  title: string | null;
  text: string | null;
  detail: Record<string, unknown>;
  /** Told to the brain's log after the run. */
  backfilled: boolean;
}

/** The facts that a run took from one source, or that belong to none. */
export interface RunDetailGroup {
  key: string;
  part: "source" | "unrecorded" | "undo";
  kind: "email" | "document" | null;
  title: string;
  url: string | null;
  date: string | null;
  facts: RunFact[];
  failed: { permanent: boolean; reason: string } | null;
}

export interface RunDetail {
  items: RunDetailGroup[];
  skipped: BrainLoadItemLine[];
  /** The team cloud told what happened; else only this machine's notes did. */
  fromBrain: boolean;
  /** The team cloud keeps no such record. */
  tooOld: boolean;
}

/** What the next run would read. */
export interface BrainLoadEstimate {
  items: number;
  perSource: Record<BrainLoadKind, number>;
  tokens: number;
  failed: { key: string; error: string }[];
}
