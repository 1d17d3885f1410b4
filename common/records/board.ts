import { z } from "zod";

export const columnSchema = z.object({
  id: z.string(),
  title: z.string(),
  /** Whether the column can't be renamed or removed. */
  locked: z.boolean(),
  gateType: z.literal("review").nullable(),
  position: z.number(),
});
export type Column = z.infer<typeof columnSchema>;

/** `to` is blocked until `from` is in "done". */
export const dependencySchema = z.object({ from: z.string(), to: z.string() });
export type Dependency = z.infer<typeof dependencySchema>;

export const linkedTaskSchema = z.object({
  provider: z.enum(["github", "gitlab", "teamwork"]),
  id: z.string(),
  url: z.string(),
  title: z.string(),
  enhancePending: z.boolean().optional(),
  sourceUpdatedAt: z.string().optional(),
  supersedesCardId: z.string().optional(),
});
export type LinkedTask = z.infer<typeof linkedTaskSchema>;

export const sourceEmailSchema = z.object({
  messageId: z.string(),
  threadId: z.string(),
  from: z.string(),
  subject: z.string(),
  receivedAt: z.string().optional(),
  gmailUrl: z.string(),
});
export type SourceEmail = z.infer<typeof sourceEmailSchema>;

export const isolationSchema = z.enum(["worktree", "direct"]);
export type Isolation = z.infer<typeof isolationSchema>;

export const effortSchema = z.enum(["auto", "low", "medium", "high", "max"]);
export type Effort = z.infer<typeof effortSchema>;

const texts = z.array(z.string());

export const cardSchema = z.looseObject({
  id: z.string(),
  title: z.string(),
  prompt: z.string(),
  /** A column's id, or "trash". */
  columnId: z.string(),
  isolation: isolationSchema,
  baseRef: z.string(),
  autoReview: z.boolean(),
  autoCommit: z.boolean().optional(),
  autoComplete: z.boolean().optional(),
  dangerouslySkipPermissions: z.boolean().optional(),
  effort: effortSchema.optional(),
  model: z.string().optional(),
  agent: z.string().optional(),
  skills: texts.optional(),
  tools: texts.optional(),
  addDirs: texts.optional(),
  /** The repositories that the card works in, if the project has several. */
  repos: texts.optional(),
  repoBaseRefs: z.record(z.string(), z.string()).optional(),
  preCommands: texts.optional(),
  mcps: texts.optional(),
  chipId: z.string().optional(),
  assignee: z.string().optional(),
  primaryAssigneeUserId: z.union([z.number(), z.string()]).optional(),
  primaryAssigneeName: z.string().optional(),
  primaryAssigneeSub: z.string().optional(),
  requestMeta: z.string().optional(),
  focusSessionId: z.string().optional(),
  tags: texts,
  notes: z.string().optional(),
  teamworkTicketId: z.number().optional(),
  teamworkTicketTitle: z.string().optional(),
  marrowbyIssueKey: z.string().optional(),
  marrowbyIssueTitle: z.string().optional(),
  /** Milliseconds since the epoch, set while the card is In Progress. */
  inProgressSince: z.number().nullish(),
  totalTimeMs: z.number().optional(),
  previewUrl: z.string().optional(),
  previewPublishedAt: z.string().optional(),
  previewTitle: z.string().optional(),
  previewClientSlug: z.string().optional(),
  previewVersion: z.number().optional(),
  dnaRepoUrl: z.string().optional(),
  dnaRepoPath: z.string().optional(),
  siteId: z.string().optional(),
  dnaExampleUploadId: z.string().optional(),
  dnaOutputSlug: z.string().optional(),
  dnaSyncClientSlug: z.string().optional(),
  dnaSyncTitle: z.string().optional(),
  dnaSyncFailure: z.object({ code: z.string(), reason: z.string(), at: z.string() }).nullish(),
  /**
   * Whether the card was created while the project's team cloud couldn't be reached, and hasn't been sent there yet.
   */
  awaitsCloud: z.boolean().optional(),
  /**
   * The prompt with which the card was created. It stays when the user edits `prompt`, so that a deploy's card can be
   * recognised by it.
   */
  originalPrompt: z.string().optional(),
  sourceEmail: sourceEmailSchema.optional(),
  linkedTask: linkedTaskSchema.optional(),
  createdAt: z.string(),
  updatedAt: z.string(),
  /** Milliseconds since the epoch, set while the card is in the trash. */
  trashedAt: z.number().nullish(),
});
export type Card = z.infer<typeof cardSchema>;

export interface Board {
  columns: Column[];
  dependencies: Dependency[];
  cards: Card[];
}
