import type { RpcOutputs } from "../../kit/rpc.js";
import type { Tone } from "../../kit/tone.js";

export type SessionStatus = RpcOutputs["coworker"]["sessionStatus"];

const RUNNING = ["running", "in-progress", "working", "starting"];

export function isRunningStatus(status: string | null | undefined): boolean {
  return !!status && RUNNING.includes(status.toLowerCase());
}

/** Whether the agent works, or waits for an answer in the middle of its work. */
export function isAgentBusy({ status, needsInput }: Pick<SessionStatus, "status" | "needsInput">): boolean {
  return needsInput || isRunningStatus(status);
}

/** Whether nobody is there to hear what is typed. Not so while that is unknown. */
export function isPaused(session: Pick<SessionStatus, "status" | "alive"> | undefined): boolean {
  return !!session && !session.alive && !isRunningStatus(session.status);
}

export interface Pill {
  text: string;
  tone: Tone;
}

/** As a card's state is called on its board. */
const words: Readonly<Record<string, Pill>> = {
  none: { text: "Not started", tone: "neutral" },
  idle: { text: "Idle", tone: "neutral" },
  paused: { text: "Paused", tone: "neutral" },
  waiting: { text: "Waiting", tone: "neutral" },
  review: { text: "Needs you", tone: "warn" },
  completed: { text: "Done", tone: "done" },
  failed: { text: "Disconnected", tone: "blocked" },
};

type Shown = Pick<SessionStatus, "status" | "alive" | "needsInput">;

export function statusPill({ status, alive, needsInput }: Shown): Pill {
  if (needsInput) return { text: "Needs you", tone: "warn" };
  if (isRunningStatus(status)) return { text: "Running", tone: "accent" };
  // So the record calls an agent that waits for its user and has no column to say so.
  if (status === "paused" && alive) return { text: "Idle", tone: "neutral" };
  return Object.hasOwn(words, status) && words[status] ? words[status] : { text: status, tone: "neutral" };
}
