/*
 * Shows the row of buttons that act on the selected inbox threads. The bar holds no state: the
 * caller passes the targets and the progress flags, and the clicks go back to it through
 * callbacks. `ActionBar` decides which actions fit the targets, and `Action` turns that into a
 * button that is ready, disabled or busy.
 */
import type { ReactNode } from "react";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { Icon, type IconName } from "../../../kit/icon.js";
import { Spinner } from "../../../kit/loading.js";
import { answeredMessage } from "../inbox-view.js";

interface ActionBarProps {
  /** The threads that the actions apply to. */
  targets: readonly InboxThread[];
  /**
   * Blocks only "Draft replies"; the other actions stay available.
   */
  isRunning: boolean;
  isArchiving: boolean;
  isMarking: boolean;
  onDraftReplies: () => void;
  onReply: (thread: InboxThread) => void;
  onCreateCard: (thread: InboxThread) => void;
  onArchive: () => void;
  onMarkRead: () => void;
}

export function ActionBar(props: ActionBarProps) {
  const { targets, isRunning, isArchiving, isMarking } = props;
  // Set only if exactly one thread is selected. With none or several it is `undefined`, which
  // disables "Reply" and "Create card".
  const [only] = targets.length === 1 ? targets : [];
  // If all these threads have a draft already, "Draft replies" isn't highlighted.
  const areDrafted = targets.length > 0 && targets.every(({ hasDraft }) => hasDraft);
  return (
    <div
      data-help="inbox#actions"
      data-inbox-actions=""
      className="flex shrink-0 flex-wrap gap-1.5 border-b border-hairline p-2"
    >
      <Button
        type="button"
        // If only one thread is selected, the button next to its text is highlighted instead.
        variant={targets.length > 1 && !areDrafted ? "primary" : "secondary"}
        size="sm"
        disabled={targets.length === 0 || isRunning}
        onClick={props.onDraftReplies}
      >
        <Icon name="sparkles" />
        {`Draft replies (${targets.length})`}
      </Button>
      <Action
        icon="return"
        isDisabled={!only || !answeredMessage(only)}
        onClick={() => only && props.onReply(only)}
      >
        Reply
      </Action>
      <Action icon="plus" isDisabled={!only} onClick={() => only && props.onCreateCard(only)}>
        Create card
      </Action>
      <Action icon="archive" isDisabled={targets.length === 0} isBusy={isArchiving} onClick={props.onArchive}>
        Archive
      </Action>
      <Action
        icon="check"
        isDisabled={!targets.some(({ unread }) => unread)}
        isBusy={isMarking}
        onClick={props.onMarkRead}
      >
        Mark read
      </Action>
    </div>
  );
}

interface ActionProps {
  icon: IconName;
  isDisabled: boolean;
  /** Whether the action is in progress. The button then keeps the focus, unlike a disabled one. */
  isBusy?: boolean;
  onClick: () => void;
  children: ReactNode;
}

/**
 * Being busy outweighs `isDisabled`. If the last unread thread becomes read while the request
 * still runs, "Mark read" gets both flags, and stays focusable with a spinner until the work ends.
 * As `aria-disabled` doesn't stop clicks, the click handler drops them itself.
 */
function Action({ icon, isDisabled, isBusy = false, onClick, children }: ActionProps) {
  return (
    <Button
      type="button"
      size="sm"
      disabled={isDisabled && !isBusy}
      aria-disabled={isBusy}
      onClick={() => !isBusy && onClick()}
      className={classNames(isBusy && "opacity-50")}
    >
      {isBusy ? <Spinner /> : <Icon name={icon} />}
      {children}
    </Button>
  );
}
