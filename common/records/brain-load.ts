import { z } from "zod";
import { AGENT_IDS } from "../agent-ids.js";

/** Identifies a client's brain, and names its folder on this machine. */
export const clientSlugSchema = z.string().regex(/^[a-z0-9-]{1,64}$/, "Invalid client slug");

export const loadAgentSchema = z.object({
  agentId: z.enum(AGENT_IDS),
  model: z.string().nullable(),
});
export type LoadAgent = z.infer<typeof loadAgentSchema>;

const texts = z.array(z.string());

/** The settings for what is read into a client's brain. */
export const brainLoadProfileSchema = z.object({
  /** Empty if the settings were never saved. */
  clientSlug: z.union([clientSlugSchema, z.literal("")]),
  clientName: z.string().min(1),
  sources: z.object({
    /** Without folders, the notes of all meetings are read. */
    geminiNotes: z.object({ enabled: z.boolean(), folderIds: texts }),
    drive: z.object({ folderIds: texts, fileIds: texts }),
    /** Without labels, the whole mailbox is read. */
    gmail: z.object({ labelIds: texts, query: z.string() }),
  }),
  /** The client's mail domains and addresses. */
  domains: texts,
  agent: loadAgentSchema,
  schedule: z.enum(["manual", "daily", "weekly"]),
  /** The first run reads nothing older than this day. */
  backfillFrom: z.string().regex(/^\d{4}-\d{2}-\d{2}$/),
  /** The most items that one run gives to the agent. */
  itemCap: z.number().int().min(1),
  /** The department that the new entries belong to. Null for the whole organization. */
  saveTo: z.string().nullable(),
  /**
   * The address of the team cloud that these settings were saved for. Scheduled runs don't use them for another
   * organization's cloud.
   */
  cloud: z.string().optional(),
});
export type BrainLoadProfile = z.infer<typeof brainLoadProfileSchema>;

export type BrainLoadKind = "gemini" | "drive" | "gmail";
export type BrainLoadTrigger = "manual" | "schedule" | "catch-up";

/** The result of a run, as the team cloud stores it. */
export interface BrainLoadCounts {
  scanned: number;
  /** How many items were skipped, by reason. */
  skipped: Record<string, number>;
  sentToLlm: number;
  created: number;
  updated: number;
  superseded: number;
  noop: number;
  /** Facts that failed the check, by reason. */
  dropped: Record<string, number>;
  /**
   * `item` is what failed: the key of a source, a whole kind of source, a domain that was left out, or a part of the
   * run such as "agent" or "profile".
   */
  failed: { item: string; reason: string }[];
}

/** A fact from an item with its result, such as "ADD", "NOOP:blocked" or "dropped:<reason>". */
export interface BrainLoadOutcome {
  title: string;
  outcome: string;
}

/** The result of a run for one item. */
export interface BrainLoadItemLine {
  runId: string;
  key: string;
  title: string;
  /** "done", "failed:<reason>", "failed-permanent" or "skipped:<reason>". */
  status: string;
  entries: BrainLoadOutcome[];
  /** Why the item failed, as a sentence. */
  reason?: string;
  kind?: BrainLoadKind;
  modifiedAt?: number;
  /** Whether only the start of the item's text was read. */
  truncated?: boolean;
  /** The address of the team cloud that the run was for. The line is only sent to that cloud. */
  cloud?: string;
}

/** A run as the team cloud stores it. */
export interface BrainRun {
  id: string;
  clientSlug: string;
  /** ISO 8601. */
  startedAt: string;
  status: "running" | "done" | "failed" | "undone";
  runnerName: string;
  /** The department that the run's entries belong to. Null for the whole organization. */
  groupId: string | null;
  groupName: string | null;
  /** Whether this user started the run, on any of their machines. */
  mine: boolean;
  counts: BrainLoadCounts | null;
}

export interface ClientBrain {
  slug: string;
  name: string;
  /** The slugs of the client's projects. */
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
  /** Whether the fact was only added to the brain's log after the run. */
  backfilled: boolean;
}

/** The facts that a run found in one source, or those without a source. */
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
  /** Whether the facts come from the team cloud. Otherwise they come from this machine's notes. */
  fromBrain: boolean;
  /** Whether the team cloud is too old to keep a log of the facts. */
  tooOld: boolean;
}

/** An estimate of what the next run would read. */
export interface BrainLoadEstimate {
  items: number;
  perSource: Record<BrainLoadKind, number>;
  tokens: number;
  failed: { key: string; error: string }[];
}
