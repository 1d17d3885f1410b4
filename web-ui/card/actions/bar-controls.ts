import { DONE_COLUMN, isInProgress, REVIEW_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { sessionActionRules } from "../../shell/session-actions.js";

/** As much of a card's situation as its buttons depend on. */
export interface BarSituation {
  columnId: string | undefined;
  sessionState: string | undefined;
  /** The agent asks something. */
  needsInput: boolean;
  /** The terminal's place is empty, and offers to resume the session itself. */
  offersResume: boolean;
  isLive: boolean;
  isFocusManaged: boolean;
  hasFolder: boolean;
  /** A colleague has begun it on another machine, and nothing of it is here. */
  isBegunElsewhere: boolean;
  pushesOnComplete: boolean;
  /** A completion has left something to be decided, and the likeliest answer stands above the bar. */
  hasAnswers?: boolean;
}

export interface BarControls {
  start: boolean;
  complete: boolean;
  /** One place for both. */
  session: "pause" | "resume" | null;
  /** Its agent has failed, so going on stands before completing. */
  isResumeFirst: boolean;
  finish: boolean;
  /** What concerns the card's design. */
  design: boolean;
}

/** Which buttons a card has. */
export function barControls(situation: BarSituation): BarControls {
  const { columnId, sessionState, isLive, hasFolder, isFocusManaged } = situation;
  const isOver = columnId === DONE_COLUMN || columnId === TRASH_COLUMN;
  if (isFocusManaged) {
    const none = { complete: false, session: null, isResumeFirst: false, finish: false, design: false };
    return { start: !isOver, ...none };
  }
  const { canPause, canFinish } = sessionActionRules(sessionState ?? "");
  // A start would begin a new conversation.
  const canResume = isLive || (sessionState !== undefined && sessionState !== "idle");
  return {
    start: !isLive && !isOver,
    complete:
      sessionState === "review" ||
      columnId === REVIEW_COLUMN ||
      (columnId !== undefined && isInProgress(columnId)),
    session: canPause ? "pause" : canResume && !isOver ? "resume" : null,
    isResumeFirst: sessionState === "failed",
    finish: canFinish && situation.pushesOnComplete,
    design: columnId !== TRASH_COLUMN && hasFolder,
  };
}

/**
 * The next step, whose button alone is filled. None where the terminal has the keyboard or offers the step itself, where a
 * question about the completion is open, where a colleague has the work, nor for a card that is done.
 */
export function leadingButton(situation: BarSituation): "start" | "complete" | "resume" | null {
  const { columnId, sessionState, needsInput, offersResume, hasAnswers, isBegunElsewhere } = situation;
  // "Complete" would only bring the same question again, and a start a second agent.
  if (hasAnswers || isBegunElsewhere) return null;
  const { start, complete, session } = barControls(situation);
  if (start) return "start";
  if (session !== "resume" || needsInput || offersResume) return null;
  const isForReview = sessionState === "review" || (!sessionState && columnId === REVIEW_COLUMN);
  return complete && isForReview ? "complete" : sessionState ? "resume" : null;
}

/** Why a card's agent can't be started here, as its button tells it. */
export function startObstacle({
  isFocusManaged,
  hasFolder,
}: Pick<BarSituation, "isFocusManaged" | "hasFolder">): { label: string; title: string } | null {
  if (isFocusManaged) {
    return {
      label: "Managed by Focus",
      title: "Read-only — this card is managed by a Focus session and can't run a board session.",
    };
  }
  if (hasFolder) return null;
  return {
    label: "Start Task (browse only)",
    title: "Browse only — the project's files aren't on this computer.",
  };
}
