import { DONE_COLUMN, isInProgress, REVIEW_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { BROWSE_ONLY } from "../../shell/cards/browse-only.js";
import { sessionActionRules } from "../../shell/session-actions.js";

/** The facts about a card that decide which buttons it has. */
export interface BarSituation {
  columnId: string | undefined;
  sessionState: string | undefined;
  /** Whether the agent is waiting for the user's answer. */
  needsInput: boolean;
  /** Whether a placeholder with a button to resume the session is shown instead of the terminal. */
  offersResume: boolean;
  isLive: boolean;
  isFocusManaged: boolean;
  hasFolder: boolean;
  /** Whether a colleague has started the card on another machine, and none of its work is here. */
  isStartedElsewhere: boolean;
  pushesOnComplete: boolean;
  /**
   * Whether the last attempt to complete the card left a question. Its suggested answers are shown above the buttons.
   */
  hasAnswers?: boolean;
}

export interface BarControls {
  start: boolean;
  complete: boolean;
  /** Whether "Pause" or "Resume" is shown, because they share one position. Null if neither is. */
  session: "pause" | "resume" | null;
  /** Whether "Resume" comes before "Complete", because the agent has failed. */
  isResumeFirst: boolean;
  finish: boolean;
  /** Whether the buttons for the card's design are shown. */
  design: boolean;
}

/** Returns which buttons a card has. */
export function barControls(situation: BarSituation): BarControls {
  const { columnId, sessionState, isLive, hasFolder, isFocusManaged } = situation;
  const isOver = columnId === DONE_COLUMN || columnId === TRASH_COLUMN;
  if (isFocusManaged) {
    const none = { complete: false, session: null, isResumeFirst: false, finish: false, design: false };
    return { start: !isOver, ...none };
  }
  const { canPause, canFinish } = sessionActionRules(sessionState ?? "");
  // Offer "Resume" next to "Start", because "Resume" continues the card's conversation, while "Start" may begin a new
  // one.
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
 * Returns the next step, whose button is the only filled one. Null if the agent is working or waits for an answer, if
 * the terminal offers the step itself, if the user has to answer a question about the completion, if a colleague works
 * on the card, or if the card is done or in the trash.
 */
export function leadingButton(situation: BarSituation): "start" | "complete" | "resume" | null {
  const { columnId, sessionState, needsInput, offersResume, hasAnswers, isStartedElsewhere } = situation;
  // "Complete" would only ask the same question again, and "Start" would start a second agent.
  if (hasAnswers || isStartedElsewhere) return null;
  const { start, complete, session } = barControls(situation);
  if (start) return "start";
  if (session !== "resume" || needsInput || offersResume) return null;
  const isForReview = sessionState === "review" || (!sessionState && columnId === REVIEW_COLUMN);
  return complete && isForReview ? "complete" : sessionState ? "resume" : null;
}

/** Returns why a card's agent can't be started here, as the button's label and tooltip. Null if it can. */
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
    title: BROWSE_ONLY,
  };
}
