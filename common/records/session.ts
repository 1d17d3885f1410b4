import { z } from "zod";
import { TIME_DESTINATIONS } from "../time/trackers.js";

/** The background tasks that an agent left running when its turn ended. */
export const backgroundWorkSchema = z.object({
  count: z.number(),
  /** Distinct kinds, in order of first appearance. */
  kinds: z.array(z.string()),
  descriptions: z.array(z.string()),
  observedAt: z.string(),
  shellOnly: z.boolean().optional(),
  /** Since when the session has had background tasks without a break. */
  heldSince: z.string().optional(),
});
export type BackgroundWork = z.infer<typeof backgroundWorkSchema>;

export const sessionStateSchema = z.enum(["idle", "running", "paused", "review", "completed", "failed"]);
export type SessionState = z.infer<typeof sessionStateSchema>;

export const timeLogDraftSchema = z.object({
  description: z.string(),
  tagIds: z.array(z.number().int().positive()),
  updatedAt: z.string(),
});
export type TimeLogDraft = z.infer<typeof timeLogDraftSchema>;

export const timeLoggedSchema = z.object({
  entryId: z.union([z.string(), z.number()]),
  destination: z.enum(TIME_DESTINATIONS),
  at: z.string(),
});
export type TimeLogged = z.infer<typeof timeLoggedSchema>;

/** The person that a card names as its owner. */
export interface CardOwner {
  name: string;
  /** The person's account id, if it is known. */
  sub?: string;
}

export interface SessionRecord {
  /** The card's id. */
  taskId: string;
  state: SessionState;
  /** When the session entered this state. Older sessions don't have this. */
  stateSince?: string;
  pid: number | null;
  /** The worktree, or the project's folder. */
  workspacePath: string;
  startedAt: string;
  updatedAt: string;
  lastOutputAt: string;
  exitCode: number | null;
  latestActivity: { text: string; toolName: string | null; timestamp: string } | null;
  checkpoint: { ref: string; commit: string; createdAt: string } | null;
  /** Prompts that the agent hasn't received yet. */
  pendingPrompt?: string[];
  /** Whether the first pending prompt is in the agent's input box, and Enter was pressed or is about to be. */
  promptEntered?: true;
  awaitingFirstTurn?: boolean;
  /**
   * Whether the agent still has something to do, even if it no longer exists. Absent before its first prompt and in
   * older sessions. `isTurnOpen` handles both.
   */
  turn?: "open" | "over";
  /**
   * Whether the last turn only counts as over because the agent stopped working, and not because it reported that it
   * had finished. The user may have interrupted it.
   */
  isBrokenOff?: true;
  /** Identifies the prompt that the agent was started with, to notice whether the card's prompt has changed. */
  givenPrompt?: string;
  /**
   * Whether the agent's environment contains the card's id. Its hooks then send the id, so that another agent in the
   * same folder isn't mistaken for it.
   */
  isMarked?: true;
  /**
   * The owners that this machine has written on a shared card. If the card names somebody else, that person has taken
   * it over.
   */
  takenAs?: CardOwner[];
  /**
   * What the user was told about a colleague whose agent also works on the card or has finished it, so that they aren't
   * told again.
   */
  toldOfOther?: string;
  contextDismissedAt?: number;
  /** The agent's own id for the conversation, and when it was recorded. */
  claudeSessionId: string | null;
  claudeSessionCapturedAt: string | null;
  interruptedAt?: string;
  tmuxSocket?: string;
  /** The card's `totalTimeMs` at the start of the time that isn't logged yet. */
  cardTimeMsAtStart?: number;
  /** The start of the time that isn't logged yet, if that time was taken over from an earlier session of the card. */
  timeStartedAt?: string;
  backgroundWork?: BackgroundWork;
  /** Background tasks that nobody waits for any more, as the agent last reported them. They end with the card. */
  leftRunning?: BackgroundWork;
  brainTokenFingerprint?: string;
  mcpTransport?: "http" | "stdio";
  timeLogDraft?: TimeLogDraft;
  timeLogged?: TimeLogged;
  ticketCommentDraft?: { text: string; updatedAt: string };
  ticketCommentPosted?: { issueKey: string; at: string };
}

export type SessionMap = Record<string, SessionRecord>;
