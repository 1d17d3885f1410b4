import type { SessionRow } from "../model/session-list.js";
import { stepsOf, type TourGate, type TourPhase, type TourStep } from "./tour-steps.js";

export interface TourState {
  phase: TourPhase;
  index: number;
  /** Whether the tour is starting the session's agent. */
  isSpawning: boolean;
}

export const tourStart: TourState = { phase: "setup", index: 0, isSpawning: false };

export function stepOf({ phase, index }: TourState): TourStep | undefined {
  return stepsOf(phase)[index];
}

/** Returns the next step. Null at the end of the tour. */
export function nextState({ phase, index }: TourState): TourState | null {
  const next = { phase, index: index + 1, isSpawning: false };
  return stepOf(next) ? next : null;
}

export const summaryStart: TourState = {
  phase: "summary",
  index: stepsOf("setup").length,
  isSpawning: false,
};

/** The fields of a session that the tour needs. */
export type TouredSession = Pick<SessionRow, "id" | "name" | "runtime" | "workingProjectDir" | "running">;

export interface TourFacts {
  /** The session on the screen. Null in the list of sessions. */
  active: TouredSession | null;
  sessionId: string | null;
  /** How many sessions there are. `countBefore` is the number from when the step began. */
  count: number;
  countBefore: number;
}

export function lacksFolder(active: TouredSession): boolean {
  return active.runtime === "claude" && !active.workingProjectDir.trim();
}

export function isGateOpen(gate: TourGate | undefined, facts: TourFacts): boolean {
  const { active, sessionId, count, countBefore } = facts;
  switch (gate) {
    case "created":
      return sessionId !== null || count > countBefore;
    case "named":
      return !!active?.name.trim();
    case "folder":
      return !!active && !lacksFolder(active);
    default:
      return false;
  }
}
