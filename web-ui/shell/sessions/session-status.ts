import { isInProgress, REVIEW_COLUMN } from "../../../common/records/columns.js";
import { counted } from "../../kit/counted.js";
import type { Tone } from "../../kit/tone.js";
import type { ActiveSession } from "./session-snapshot.js";

export interface SessionStatus {
  tone: Tone;
  label: string;
  /** Whether the agent is working right now. */
  pulse?: boolean;
  /** Whether to show the label in addition to the colour. */
  isTold?: boolean;
}

/** The status of an agent that asks something. It takes precedence wherever a card's state is shown. */
export const NEEDS_INPUT: SessionStatus = { tone: "blocked", label: "Needs input", isTold: true };

export function sessionStatus({
  needsInput,
  state,
}: Pick<ActiveSession, "needsInput" | "state">): SessionStatus {
  if (needsInput) return NEEDS_INPUT;
  switch (state) {
    case "running":
      return { tone: "running", label: "Running", pulse: true };
    case "review":
      return { tone: "review", label: "Review" };
    case "failed":
      return { tone: "blocked", label: "Disconnected", isTold: true };
    case "waiting":
      return { tone: "neutral", label: "Waiting" };
    default:
      return { tone: "neutral", label: "Paused", isTold: true };
  }
}

/** Describes what an agent has running in the background. Null if there is nothing. */
export function backgroundWorkLabel(
  work: { count: number; shellOnly?: boolean | undefined } | undefined,
): string | null {
  if (!work || work.count < 1) return null;
  return work.shellOnly
    ? `${counted(work.count, "shell")} running`
    : `${counted(work.count, "agent")} working`;
}

/** Returns whether the row's menu offers to pause or complete the session. */
export function sessionRowActions({
  kind,
  state,
  columnId,
}: Pick<ActiveSession, "kind" | "state" | "columnId">): {
  canPause: boolean;
  canComplete: boolean;
} {
  if (kind === "focus") return { canPause: false, canComplete: false };
  const isAtWork = columnId === REVIEW_COLUMN || isInProgress(columnId);
  return { canPause: state === "running", canComplete: state === "review" || isAtWork };
}
