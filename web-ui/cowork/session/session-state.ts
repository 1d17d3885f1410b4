import type { RpcOutputs } from "../../kit/rpc.js";

export type SessionStatus = RpcOutputs["coworker"]["sessionStatus"];

const RUNNING = ["running", "in-progress", "working", "starting"];

export function isRunningStatus(status: string | null | undefined): boolean {
  return !!status && RUNNING.includes(status.toLowerCase());
}

/** Whether the agent is working, or waits for an answer in the middle of its work. */
export function isAgentBusy({ status, needsInput }: Pick<SessionStatus, "status" | "needsInput">): boolean {
  return needsInput || isRunningStatus(status);
}

/** Whether no agent is running that could receive a message. False while that is unknown. */
export function isPaused(session: Pick<SessionStatus, "status" | "alive"> | undefined): boolean {
  return !!session && !session.alive && !isRunningStatus(session.status);
}
