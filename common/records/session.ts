import { z } from "zod";
import { TIME_DESTINATIONS } from "../time/trackers.js";

/** What an agent left running when its turn ended. */
export const backgroundWorkSchema = z.object({
  count: z.number(),
  /** Distinct kinds, in order of first appearance. */
  kinds: z.array(z.string()),
  descriptions: z.array(z.string()),
  observedAt: z.string(),
  shellOnly: z.boolean().optional(),
  /** Since when the session has held background work without a break. */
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

/** Somebody whom the team reads on a card. */
export interface CardOwner {
  name: string;
  /** The team's own id of the person, where it is known. */
  sub?: string;
}

export interface SessionRecord {
  /** The card's id. */
  taskId: string;
  state: SessionState;
  /** Since when. Sessions from before this was noted lack it. */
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
  /** Texts that the agent has not been given yet. */
  pendingPrompt?: string[];
  /** The first of them stands in the agent's input box, and Enter was pressed or is about to be. */
  promptEntered?: true;
  awaitingFirstTurn?: boolean;
  /**
   * Whether the agent has something to do that it was not through with, also when it is gone by now. Unset before it
   * was told anything, and in sessions from before this was noted: `isTurnOpen` knows both.
   */
  turn?: "open" | "over";
  /** Its last turn counts as over since the agent stands still, and not since it has said so: its user may have stopped it. */
  isBrokenOff?: true;
  /** Tells whether the card's prompt is still the one that the agent was started with. */
  givenPrompt?: string;
  /** The agent has the card's id in its environment, and so have its hooks. */
  isMarked?: true;
  /** The names under which this machine has taken a shared card. If it names somebody else, they have gone on with it. */
  takenAs?: CardOwner[];
  /** What its user has read of a colleague whose agent works on the card too, or has finished it. */
  toldOfOther?: string;
  contextDismissedAt?: number;
  /** The agent's own id of the conversation, and when it was learnt. */
  claudeSessionId: string | null;
  claudeSessionCapturedAt: string | null;
  interruptedAt?: string;
  tmuxSocket?: string;
  /** The card's `totalTimeMs` when its time began that is not logged yet. */
  cardTimeMsAtStart?: number;
  /** When that was, where an earlier session of the card has left its time to this one. */
  timeStartedAt?: string;
  backgroundWork?: BackgroundWork;
  /** What the agent has left running, as it last told, and for which nobody waits any more. It ends with the card. */
  leftRunning?: BackgroundWork;
  brainTokenFingerprint?: string;
  mcpTransport?: "http" | "stdio";
  timeLogDraft?: TimeLogDraft;
  timeLogged?: TimeLogged;
  ticketCommentDraft?: { text: string; updatedAt: string };
  ticketCommentPosted?: { issueKey: string; at: string };
}

export type SessionMap = Record<string, SessionRecord>;
