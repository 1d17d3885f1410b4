import { z } from "zod";
import { TIME_DESTINATIONS } from "../time/trackers.js";

/**
 * Limits of a Focus session, which is one long-lived agent in one folder with everything that the user keeps for it.
 */
export const MAX_SAVED_PROMPTS = 50;
export const MAX_NOTES = 50;
export const MAX_CHECKLIST_ITEMS = 50;
export const MAX_CLIPS = 50;
export const MAX_CLIP_CHARS = 262_144;
export const MAX_BOOKMARKS = 100;
export const MAX_REVIEW_COMMENTS = 100;
export const MAX_CHILDREN = 2;
/** Plain shells next to the agent, numbered from 1. */
export const MAX_SHELLS = 6;
/** The tools that a side chat's agent may use without permission, because nobody could answer its question. */
export const CHILD_ALLOWED_TOOLS = "Read,Grep,Glob,WebSearch,WebFetch";
export const DEFAULT_FOCUS_MODEL = "claude-opus-5-5";
export const FOCUS_SESSION_ID_PATTERN = /^[A-Za-z0-9-]{1,64}$/;

const texts = z.record(z.string(), z.string()).default({});
const optionalText = z.string().optional();
const words = z.array(z.string()).default([]);
const text = z.string().default("");
const name = z.string().min(1);
const line = z.number().int().min(1);

export const focusColorSchema = z.enum([
  "red",
  "blue",
  "green",
  "yellow",
  "purple",
  "orange",
  "pink",
  "cyan",
]);
export type FocusColor = z.infer<typeof focusColorSchema>;

export const focusEffortSchema = z.enum(["low", "medium", "high", "xhigh", "max"]);
export type FocusEffort = z.infer<typeof focusEffortSchema>;

/** "local" is a chat with a model over HTTP, without a terminal. */
export const focusRuntimeSchema = z.enum(["claude", "local"]);

export const focusCardLinkSchema = z.object({
  /** Links of older sessions have the project's id here. */
  projectSlug: z.string(),
  cardId: z.string(),
  /** Whether the card was already on the board before the session took it over. */
  adopted: z.boolean().optional(),
  /** The card's total time when the session took it over. */
  cardTimeMsAtStart: z.number().optional(),
  /** The owners that this machine has written on a shared card. */
  takenAs: z.array(z.object({ name: z.string(), sub: z.string().optional() })).optional(),
  /** Whether the session has moved a shared card to In Progress. Older links don't have this. */
  isAtWork: z.boolean().optional(),
  /**
   * What the user was told about a colleague whose agent also works on the card or has finished it, so that they aren't
   * told again.
   */
  toldOfOther: z.string().optional(),
});
export type FocusCardLink = z.infer<typeof focusCardLinkSchema>;

export const localLlmEndpointSchema = z.object({ baseUrl: name, model: name, apiKey: optionalText });
export type LocalLlmEndpoint = z.infer<typeof localLlmEndpointSchema>;

export const focusMcpServerSchema = z.object({
  name,
  transport: z.enum(["stdio", "http"]),
  command: optionalText,
  args: words,
  env: texts,
  url: optionalText,
  headers: texts,
});
export type FocusMcpServer = z.infer<typeof focusMcpServerSchema>;

/** A saved prompt. */
export const focusInjectionSchema = z.object({
  id: z.string(),
  name,
  description: text,
  body: text,
  /** File names in the session's assets folder. */
  images: words,
  /** Whether an agent knows the paths of the images. Then they must stay, because it may read them at any time. */
  isGiven: z.boolean().optional(),
  createdAt: z.string(),
});
export type FocusInjection = z.infer<typeof focusInjectionSchema>;

export const focusChecklistItemSchema = z.object({
  id: z.string(),
  text: name,
  done: z.boolean().default(false),
  createdAt: z.string(),
});
export type FocusChecklistItem = z.infer<typeof focusChecklistItemSchema>;

export const focusNoteSchema = z.object({
  id: z.string(),
  title: text,
  kind: z.enum(["text", "checklist"]).default("text"),
  text,
  items: z.array(focusChecklistItemSchema).default([]),
  createdAt: z.string(),
});
export type FocusNote = z.infer<typeof focusNoteSchema>;

export const focusClipSchema = z.object({
  id: z.string(),
  label: text,
  text: name,
  pinned: z.boolean().default(false),
  createdAt: z.string(),
});
export type FocusClip = z.infer<typeof focusClipSchema>;

export const focusBookmarkSchema = z.object({
  id: z.string(),
  /** Relative to the working folder. */
  path: z.string(),
  line,
  text,
  note: text,
  createdAt: z.string(),
});
export type FocusBookmark = z.infer<typeof focusBookmarkSchema>;

/** A side chat. */
export const focusChildSchema = z.object({
  id: z.string(),
  /** One of the agent's models, or "local" for the session's own endpoint. */
  model: z.string(),
  name: optionalText,
  color: focusColorSchema.optional(),
  claudeSessionId: optionalText,
  createdAt: z.string(),
});
export type FocusChild = z.infer<typeof focusChildSchema>;

export const focusReviewCommentSchema = z.object({
  id: z.string(),
  path: z.string(),
  startLine: line,
  endLine: line,
  /** The commented text. It is used to find the lines again. */
  anchor: z.string().max(2048),
  /** A hash of all commented lines, because `anchor` may only have their start. */
  linesHash: optionalText,
  body: text,
  suggestion: optionalText,
  status: z.enum(["pending", "sent"]).default("pending"),
  createdAt: z.string(),
  sentAt: optionalText,
  /** Who wrote the comment, such as "Opus review". Absent for the user's own comments. */
  by: z.string().max(100).optional(),
});
export type FocusReviewComment = z.infer<typeof focusReviewCommentSchema>;

export const timeEntrySchema = z.object({
  id: z.string(),
  start: z.string(),
  /** For a running entry, this is when work was last seen. Null until that was checked for the first time. */
  end: z.string().nullable().default(null),
  overrideMs: z.number().int().positive().nullable().default(null),
  source: z.enum(["run", "manual"]).default("run"),
  loggedAt: z.string().nullable().default(null),
});
export type TimeEntry = z.infer<typeof timeEntrySchema>;

const listedEntrySchema = z.object({
  tracker: z.enum(TIME_DESTINATIONS),
  path: z.string(),
  description: z.string(),
  minutes: z.number(),
  startedAt: z.string().optional(),
  before: z.array(z.string()).optional(),
  mayComeUntil: z.string().optional(),
});

export const focusSessionSchema = z.object({
  id: z.string(),
  name: text,
  color: focusColorSchema.optional(),
  runtime: focusRuntimeSchema.default("claude"),
  model: z.string().default(DEFAULT_FOCUS_MODEL),
  effort: focusEffortSchema.optional(),
  subagentModel: optionalText,
  subagentModelForce: z.boolean().optional(),
  workingProjectDir: text,
  /**
   * The repository and branch of the working folder, needed if somebody removes that folder. Only valid while `path` is
   * the working folder.
   */
  worktree: z.object({ path: name, repo: name, branch: name }).optional(),
  claudeWorkingBaseDir: optionalText,
  localLlm: localLlmEndpointSchema.optional(),
  mcpServers: z.array(focusMcpServerSchema).default([]),
  /** MCP servers that the agent has anyway and that its first prompt mentions. */
  detectedMcp: words,
  skills: words,
  frontloadedContext: text,
  dangerouslySkipPermissions: z.boolean().default(false),
  cardLink: focusCardLinkSchema.optional(),
  /** The agent's own id for the current conversation. */
  claudeSessionId: optionalText,
  /** The conversations of earlier agents, with the last one first. */
  earlierConversations: words,
  saved: z.boolean().default(false),
  isTemplate: z.boolean().default(false),
  sharedTemplateId: optionalText,
  createdAt: z.string(),
  updatedAt: z.string(),
  /** When the agent was last started. In a "local" session, this is only set while the chat is running. */
  lastSpawnedAt: z.string().nullable().default(null),
  injections: z.array(focusInjectionSchema).default([]),
  notes: z.array(focusNoteSchema).default([]),
  clips: z.array(focusClipSchema).default([]),
  children: z.array(focusChildSchema).default([]),
  timeEntries: z.array(timeEntrySchema).default([]),
  reviewComments: z.array(focusReviewCommentSchema).default([]),
  bookmarks: z.array(focusBookmarkSchema).default([]),
  formatOnSave: z.boolean().default(true),
  activeTimeEntryId: z.string().nullable().default(null),
  /**
   * Time entries that are being sent to a tracker, or whose response got lost. `entry` is how the tracker lists them.
   */
  timeSent: z
    .object({ entryIds: z.array(z.string()).readonly(), entry: listedEntrySchema.optional() })
    .optional(),
  /**
   * The Teamwork task that was created for time whose logging then failed, so that the next attempt doesn't create
   * another one.
   */
  timeTask: z.object({ id: z.number(), projectId: z.number() }).optional(),
  timerPaused: z.boolean().default(false),
});
export type FocusSession = z.infer<typeof focusSessionSchema>;

export interface FocusChildExchange {
  q: string;
  /** The answer, or what went wrong. */
  a: string;
  at: string;
  error: boolean;
}

export interface LocalChatMessage {
  role: "user" | "assistant";
  content: string;
  /** Why a question got no answer. */
  error?: string;
}

/**
 * The fields of a session's setup that can change. Null removes a field. An unknown field makes the whole change fail.
 */
export const focusSetupPatchSchema = z.strictObject({
  name: z.string().optional(),
  color: focusColorSchema.nullish(),
  runtime: focusRuntimeSchema.optional(),
  model: z.string().optional(),
  effort: focusEffortSchema.nullish(),
  subagentModel: z
    .string()
    .max(100)
    .regex(/^[\w.:[\]-]+$/)
    .nullish(),
  subagentModelForce: z.boolean().nullish(),
  workingProjectDir: z.string().optional(),
  claudeWorkingBaseDir: z.string().nullish(),
  localLlm: localLlmEndpointSchema.nullish(),
  mcpServers: z.array(focusMcpServerSchema).optional(),
  detectedMcp: z.array(z.string()).optional(),
  skills: z.array(z.string()).optional(),
  frontloadedContext: z.string().optional(),
  dangerouslySkipPermissions: z.boolean().optional(),
});
export type FocusSetupPatch = z.infer<typeof focusSetupPatchSchema>;
