import { z } from "zod";
import { TIME_DESTINATIONS } from "../time/trackers.js";

/** One long-lived agent in one folder, with everything that its user keeps around it. */
export const MAX_SAVED_PROMPTS = 50;
export const MAX_NOTES = 50;
export const MAX_CHECKLIST_ITEMS = 50;
export const MAX_CLIPS = 50;
export const MAX_CLIP_CHARS = 262_144;
export const MAX_BOOKMARKS = 100;
export const MAX_REVIEW_COMMENTS = 100;
export const MAX_CHILDREN = 2;
/** Plain shells beside the agent, numbered from 1. */
export const MAX_SHELLS = 6;
/** What a side chat's agent may use when it has to ask for permission, since nobody could answer it. */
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

/** "local": a chat with a model that speaks the usual HTTP interface, without a terminal. */
export const focusRuntimeSchema = z.enum(["claude", "local"]);

export const focusCardLinkSchema = z.object({
  projectSlug: z.string(),
  cardId: z.string(),
  /** True for a card that stood on the board before the session took it over. */
  adopted: z.boolean().optional(),
  /** How far the card's clock had run when the session took it. */
  cardTimeMsAtStart: z.number().optional(),
  /** The names under which this machine has taken a shared card. */
  takenAs: z.array(z.object({ name: z.string(), sub: z.string().optional() })).optional(),
  /** Whether the session has put a shared card into In Progress. Missing in links from before that was noted. */
  isAtWork: z.boolean().optional(),
  /** The colleague whose agent works on the card too, once the user here has been told. */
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
  /** File names in the session's assets. */
  images: words,
  /** An agent was told where the images lie, and may look at them at any time. */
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
  /** A model of the agent, or "local" for the session's own endpoint. */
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
  /** The commented text as it was, by which the lines are found again. */
  anchor: z.string().max(2048),
  /** Tells whether all the lines are still what they were, where the anchor holds only their beginning. */
  linesHash: optionalText,
  body: text,
  suggestion: optionalText,
  status: z.enum(["pending", "sent"]).default("pending"),
  createdAt: z.string(),
  sentAt: optionalText,
  /** Absent for the user's own comments. */
  by: z.string().max(100).optional(),
});
export type FocusReviewComment = z.infer<typeof focusReviewCommentSchema>;

export const timeEntrySchema = z.object({
  id: z.string(),
  start: z.string(),
  /** Null while it runs and was never refreshed. */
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
  /** Where the working folder's files come from, should somebody remove it. Counts only while it is this folder. */
  worktree: z.object({ path: name, repo: name, branch: name }).optional(),
  claudeWorkingBaseDir: optionalText,
  localLlm: localLlmEndpointSchema.optional(),
  mcpServers: z.array(focusMcpServerSchema).default([]),
  /** Servers that the agent knows anyway and that its first prompt names. */
  detectedMcp: words,
  skills: words,
  frontloadedContext: text,
  dangerouslySkipPermissions: z.boolean().default(false),
  cardLink: focusCardLinkSchema.optional(),
  /** The agent's own id of the conversation. */
  claudeSessionId: optionalText,
  /** Those that its agents led before, the last one first. */
  earlierConversations: words,
  saved: z.boolean().default(false),
  isTemplate: z.boolean().default(false),
  sharedTemplateId: optionalText,
  createdAt: z.string(),
  updatedAt: z.string(),
  /** For a "local" session it also says that the session runs. */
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
  /** Lines that are on their way to a tracker, or whose answer got lost: the entry as it lists it. */
  timeSent: z
    .object({ entryIds: z.array(z.string()).readonly(), entry: listedEntrySchema.optional() })
    .optional(),
  /** Made in Teamwork for an entry that then failed. */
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
}

/** What of a session's setup may change. Null removes a field; a field that isn't listed refuses everything. */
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
