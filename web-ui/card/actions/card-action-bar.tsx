import { useRef } from "react";
import { describeWorkElsewhere } from "../../../common/completion/outcome.js";
import { Button } from "../../kit/button.js";
import { DropdownMenu } from "../../kit/dropdown-menu.js";
import { Icon } from "../../kit/icon.js";
import { useNoticesAbove } from "../../kit/notices-above.js";
import { useCardsLoggingTime } from "../../shell/completion/completing.js";
import { CompletionOutcomePanel } from "../../shell/completion/completion-outcome-panel.js";
import { useOpenDesignForCard } from "../card-sections.js";
import { showChanges } from "../show-changes.js";
import type { OpenCard } from "../use-open-card.js";
import { useWorkElsewhere } from "../use-work-elsewhere.js";
import { type BarControls, barControls, leadingButton, startObstacle } from "./bar-controls.js";
import { CompletionProgressToast } from "./completion-progress-toast.js";
import { DesignButtons, revisedDesignId } from "./design-buttons.js";
import { TimeButtons } from "./time-buttons.js";
import { useMoreItems } from "./use-more-items.js";
import type { Publishing } from "./use-publish.js";
import type { SessionActions } from "./use-session-actions.js";

interface CardActionBarProps {
  open: OpenCard;
  actions: SessionActions;
  publish: Publishing;
  /** Whether a placeholder with a button to resume the session is shown instead of the terminal. */
  offersResume: boolean;
  hasAnswers: boolean;
  onBack: () => void;
  onSelectTask: (cardId: string) => void;
}

/** The buttons below a card. */
export function CardActionBar(props: CardActionBarProps) {
  const { open, actions, publish, offersResume, hasAnswers, onBack, onSelectTask } = props;
  const { slug, cardId, columnId, isLive, hasFolder } = open;
  const { outcome } = actions;
  const elsewhere = useWorkElsewhere(open);
  const situation = {
    columnId,
    sessionState: open.session?.state,
    needsInput: open.session?.needsInput === true,
    offersResume,
    isLive,
    isFocusManaged: !!open.focus,
    hasFolder,
    isStartedElsewhere: elsewhere?.isThisPerson === false,
    pushesOnComplete: open.project?.pushOnComplete === true,
    hasAnswers,
  };
  const controls = barControls(situation);
  const design = useOpenDesignForCard(revisedDesignId(open) ?? cardId);
  const items = useMoreItems(open, { onBack, onSelectTask, design: controls.design ? design : null });
  const hasChanges = showChanges.use();
  // Before a completion starts, the user is asked for the card's time. Show no progress until then, because they can
  // take as long as they want.
  const isLoggingTime = useCardsLoggingTime().includes(cardId);
  const isCompleting = actions.isCompleting && !isLoggingTime;
  const bar = useRef<HTMLElement>(null);
  useNoticesAbove(bar);
  return (
    <footer
      ref={bar}
      data-help="board#review"
      className="relative shrink-0 border-t border-hairline bg-surface-1"
    >
      {outcome && (
        <div className="px-3 pt-3">
          <CompletionOutcomePanel
            slug={slug}
            taskId={cardId}
            {...outcome}
            onOutcome={(result) => actions.showOutcome({ ...outcome, result })}
            onCompleted={() => {
              actions.showOutcome(null);
              onBack();
            }}
          />
        </div>
      )}
      {/* Next to the changes panel the bar is narrow. Some icons are hidden there, so that all buttons fit in one line. */}
      <div className="@container">
        <div className="flex min-h-12 flex-wrap items-center justify-end gap-x-1.5 gap-y-2 py-2 pr-1.5 pl-3">
          <SessionButtons
            open={open}
            controls={controls}
            leading={leadingButton(situation)}
            completeObstacle={elsewhere && describeWorkElsewhere(elsewhere.owner)}
            hasAnswers={hasAnswers}
            actions={actions}
          />
          <TimeButtons open={open} />
          {/* Pushes the next buttons to the right. The negative margin cancels the gap that this empty element adds. */}
          <span className="mr-auto -ml-1.5" />
          {controls.design && (
            <DesignButtons open={open} design={design} publish={publish} onSelectTask={onSelectTask} />
          )}
          <Button
            type="button"
            variant="ghost"
            size="sm"
            isOn={hasChanges}
            title={hasChanges ? "Hide changes panel (wider terminal)" : "Show changes panel"}
            onClick={() => showChanges.set(!hasChanges)}
          >
            <Icon name={hasChanges ? "play" : "chevron-left"} className="size-3 @max-sm:hidden" />
            {hasChanges ? " Hide Changes" : " Show Changes"}
          </Button>
          <DropdownMenu
            trigger="More ▾"
            triggerVariant="ghost"
            items={items}
            align="right"
            placement="above"
          />
        </div>
      </div>
      <CompletionProgressToast slug={open.project?.slug ?? slug} taskId={cardId} active={isCompleting} />
    </footer>
  );
}

interface SessionButtonsProps {
  open: OpenCard;
  controls: BarControls;
  leading: ReturnType<typeof leadingButton>;
  completeObstacle: string | null;
  hasAnswers: boolean;
  actions: SessionActions;
}

function SessionButtons(props: SessionButtonsProps) {
  const { open, controls, leading, completeObstacle, hasAnswers, actions } = props;
  const obstacle = startObstacle({ isFocusManaged: !!open.focus, hasFolder: open.hasFolder });
  const resume = controls.session === "resume" && (
    <Button
      type="button"
      size="sm"
      variant={leading === "resume" ? "primary" : "ghost"}
      disabled={actions.isResuming}
      onClick={actions.resume}
    >
      Resume
    </Button>
  );
  return (
    <>
      {/* For a client's comment, work is started from the feedback bar at the top instead, because it happens on the design's card. */}
      {controls.start && !revisedDesignId(open) && (
        <Button
          type="button"
          size="sm"
          variant={leading === "start" ? "primary" : "ghost"}
          obstacle={obstacle?.title}
          disabled={actions.isStarting}
          onClick={actions.start}
        >
          {obstacle?.label ?? (actions.isStarting ? "Starting..." : "Start Task")}
        </Button>
      )}
      {controls.isResumeFirst && resume}
      {controls.complete && (
        <Button
          type="button"
          size="sm"
          obstacle={completeObstacle}
          // A "done" button is filled while the pointer is on it, so also after this click. If answers are suggested,
          // don't fill it, because one of them is the next step.
          variant={hasAnswers ? "ghost" : "done"}
          isGrave
          isQuiet={leading !== "complete"}
          isBusy={actions.isCompleting}
          onClick={actions.complete}
        >
          Complete
        </Button>
      )}
      {controls.session === "pause" && (
        <Button
          type="button"
          size="sm"
          variant="ghost"
          isGrave
          title="Stop the terminal. The session can be resumed later."
          disabled={actions.isPausing}
          onClick={actions.pause}
        >
          <Icon name="pause" className="size-3" />
          Pause
        </Button>
      )}
      {!controls.isResumeFirst && resume}
      {controls.finish && (
        <Button
          type="button"
          size="sm"
          variant="ghost"
          isGrave
          title="Push this card's branch, then complete the card: merge its work into the base branch and move it to Done."
          isBusy={actions.isCompleting}
          onClick={actions.finish}
        >
          {actions.isFinishing ? "Finishing..." : "Finish"}
        </Button>
      )}
    </>
  );
}
