/*
 * Offers the actions that fit the state of a session: pause or resume, finish, and turn into a
 * skill. The status decides which buttons appear, and the flags for running actions disable them
 * and show a spinner. Pausing invalidates the cached status, so that the buttons can follow the
 * new state.
 */
import type { ReactNode } from "react";
import { COWORK_BASE_REF } from "../../../../common/cowork/cowork-project.js";
import { Button } from "../../../kit/button.js";
import { Icon } from "../../../kit/icon.js";
import { Spinner } from "../../../kit/loading.js";
import { rpc } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";
import { useIsFinishing } from "../../../shell/completion/finish-card.js";
import { pageCache } from "../../../shell/page-cache.js";
import { sessionActionRules } from "../../../shell/session-actions.js";
import { TurnIntoSkillButton } from "../../../shell/sessions/turn-into-skill-button.js";
import { finishChat } from "../finish-chat.js";
import { resumeChat, useIsResumingChat } from "../resume-chat.js";
import { isPaused } from "../session-state.js";
import type { CoworkSession } from "../use-cowork-session.js";

/**
 * This text and the next two end with a space, because `OR_PAUSE` is appended to the chosen one to
 * form the tooltip of Finish.
 */
const FINISH_WORK =
  "Commit and push this session's work, merge it into its base branch, and move the card to Done. ";
const FINISH_DESIGN = "Save the pages and move the card to Done. ";
const FINISH_CHAT = "Move the card to Done. ";
const OR_PAUSE = "Use Pause to stop without completing.";

interface SessionControlsProps {
  session: CoworkSession;
  itemType: string;
  /** Opens the preview, where the user can publish. Only for sessions that make pages. */
  onPreview?: (() => void) | undefined;
  /** Controls that only some sessions have. They come first. */
  children?: ReactNode;
}

export function SessionControls({ session, itemType, onPreview, children }: SessionControlsProps) {
  const { card, status, baseRef, reader } = session;
  const { slug, cardId } = card;
  // The hooks have to stay above the early returns, because React needs the same hooks in the same
  // order on every render.
  const isResuming = useIsResumingChat(cardId);
  const isFinishing = useIsFinishing(cardId);
  const stop = useAction(rpc.session.stop, {
    failureText: "Stop failed",
    onDone: () => pageCache.coworker.sessionStatus.invalidate(card),
  });
  // Nothing is shown without a status, not even `children`, because each choice below depends on
  // it.
  if (!status) return null;
  // A deleted session can't be paused, resumed or finished from here, but the controls passed in
  // as `children`, such as the preview and the result, stay available.
  if (session.isDeleted) return <div className="flex flex-wrap gap-2">{children}</div>;
  // A WordPress deploy leaves only notes about the client's site, which must not be merged.
  const isMerged = baseRef !== COWORK_BASE_REF && itemType !== "wpdeploy";
  // A preview takes precedence over a merge. For example, a session with `onPreview` gets the text
  // about saving pages even if `isMerged` is true, and a "wpdeploy" item without a preview gets
  // the one that only mentions moving the card. This only selects the tooltip. What Finish does is
  // up to `finishChat`, which receives `onPreview` as its way to publish first.
  const whatFinishDoes = onPreview ? FINISH_DESIGN : isMerged ? FINISH_WORK : FINISH_CHAT;
  return (
    <div className="flex flex-wrap gap-2">
      {children}
      {isPaused(status) ? (
        <Button
          type="button"
          size="sm"
          variant="primary"
          disabled={isResuming}
          onClick={() => void resumeChat(card, reader)}
        >
          {isResuming ? <Spinner /> : <Icon name="play" className="size-3.5" />}
          {isResuming ? "Resuming…" : "Resume chat"}
        </Button>
      ) : (
        <Button
          type="button"
          size="sm"
          isGrave
          title="Stop the terminal. You can resume later."
          disabled={stop.isBusy}
          onClick={() => stop.run({ slug, taskId: cardId })}
        >
          {stop.isBusy ? <Spinner /> : <Icon name="pause" className="size-3.5" />}
          Pause
        </Button>
      )}
      {sessionActionRules(status.status).canFinish && (
        <Button
          type="button"
          size="sm"
          isGrave
          title={whatFinishDoes + OR_PAUSE}
          disabled={isFinishing}
          onClick={() => void finishChat(card, onPreview)}
        >
          {isFinishing ? <Spinner /> : <Icon name="check" className="size-3.5" />}
          Finish
        </Button>
      )}
      <TurnIntoSkillButton slug={slug} cardId={cardId} state={status.status} size="sm" />
    </div>
  );
}
