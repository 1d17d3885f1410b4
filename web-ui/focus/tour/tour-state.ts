import type { SessionRow } from "../model/session-list.js";
import { stepsOf, type TourGate, type TourPhase, type TourStep } from "./tour-steps.js";

export interface TourState {
  phase: TourPhase;
  index: number;
  /** The tour has started the session, which does not run yet. */
  isSpawning: boolean;
}

export const tourStart: TourState = { phase: "setup", index: 0, isSpawning: false };

export function stepOf({ phase, index }: TourState): TourStep | undefined {
  return stepsOf(phase)[index];
}

/** Null at the tour's end. */
export function nextState({ phase, index }: TourState): TourState | null {
  const next = { phase, index: index + 1, isSpawning: false };
  return stepOf(next) ? next : null;
}

export const summaryStart: TourState = {
  phase: "summary",
  index: stepsOf("setup").length,
  isSpawning: false,
};

/** As much of a session as the tour looks at. */
export type TouredSession = Pick<SessionRow, "id" | "name" | "runtime" | "workingProjectDir" | "running">;

export interface TourFacts {
  /** On the screen; null in the list of sessions. */
  active: TouredSession | null;
  sessionId: string | null;
  /** How many sessions there are, and were when the step began. */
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
