/*
 * Draws one thread of the list as a row with two controls: a checkbox that selects the thread and
 * a button that opens it. The row keeps no state. It gets its flags from the list and reports
 * clicks through `onOpen` and `onSelect`, while data attributes on the row let the list find it in
 * the page for keyboard control.
 */
import { memo, useId } from "react";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { Badge } from "../../../kit/badge.js";
import { classNames } from "../../../kit/class-names.js";
import { TickBox } from "../../../kit/tick-box.js";
import { formatMailDate } from "../mail-date.js";

interface ThreadRowProps {
  thread: InboxThread;
  /** The title of the card that was created from the thread. */
  cardTitle: string | undefined;
  isActive: boolean;
  /**
   * Always visible in the checkbox. The row's background shows it only if the thread isn't active,
   * since the active colour takes precedence.
   */
  isSelected: boolean;
  /** Whether the Tab key stops in this row. It does so in only one row of the list. */
  isHeld: boolean;
  onOpen: (thread: InboxThread) => void;
  /**
   * `isRange` is true if Shift was held, which asks for all threads from the last clicked one up
   * to this one.
   */
  onSelect: (threadId: string, isRange: boolean) => void;
}

/**
 * `memo` skips rendering while all props are identical. This relies on thread-list.ts keeping the
 * objects of unchanged threads, and on callers passing the same callbacks each time. A new inline
 * function per render would make every row render again.
 */
export const ThreadRow = memo(function ThreadRow(props: ThreadRowProps) {
  const { thread, cardTitle, isActive, isSelected, isHeld, onOpen, onSelect } = props;
  const { threadId, participants, from, subject, snippet, messageCount, unread, receivedAt } = thread;
  // Applies to both the checkbox and the button, so Tab reaches two controls in the held row. With
  // -1, the other rows can still be focused by a click or by `focus()`.
  const tabIndex = isHeld ? 0 : -1;
  // Links the checkbox to the subject, because its label "Select thread" is the same in every row.
  const subjectId = useId();
  return (
    <li
      data-thread={threadId}
      data-active={isActive}
      className={classNames(
        "flex h-14 items-center border-l-2 transition-colors [contain-intrinsic-height:3.5rem] [content-visibility:auto]",
        isActive ? "border-accent bg-accent-soft" : "border-transparent",
        !isActive && (isSelected ? "bg-surface-2" : "hover:bg-surface-2"),
      )}
    >
      <label className="flex h-full shrink-0 cursor-pointer items-center pr-0.5 pl-3">
        <TickBox
          aria-label="Select thread"
          aria-describedby={subjectId}
          checked={isSelected}
          tabIndex={tabIndex}
          onChange={({ nativeEvent }) => onSelect(threadId, hasShift(nativeEvent))}
        />
      </label>
      <button
        type="button"
        data-row=""
        tabIndex={tabIndex}
        aria-current={isActive ? "true" : undefined}
        onClick={() => onOpen(thread)}
        className="focus-inset flex h-full min-w-0 flex-1 flex-col justify-center pr-3 pl-1.5 text-left"
      >
        <span className="flex w-full items-center gap-1.5">
          <span className={classNames("min-w-0 truncate", unread ? "font-bold" : "text-muted")}>
            {participants.join(", ") || from || "(no sender)"}
          </span>
          {messageCount >= 2 && <span className="digits text-label text-faint">{messageCount}</span>}
          {thread.hasDraft && <Badge>Draft</Badge>}
          {cardTitle !== undefined && (
            <Badge tone="accent" title={cardTitle}>
              Card
            </Badge>
          )}
          <span className="digits ml-auto shrink-0 pl-1 text-label text-faint">
            {formatMailDate(receivedAt)}
          </span>
        </span>
        <span title={subject || undefined} className="w-full truncate text-label text-muted">
          <span dir="auto" id={subjectId} className={unread ? "font-bold text-ink" : undefined}>
            {subject || "(no subject)"}
          </span>
          {snippet && ` · ${snippet}`}
        </span>
      </button>
    </li>
  );
});

/**
 * Whether Shift was pressed when a checkbox was changed. The browser reports that as a click, even if the user pressed
 * a key.
 */
function hasShift(event: Event): boolean {
  // The type `Event` doesn't declare `shiftKey`, so its presence is checked first. An event
  // without it counts as a change without Shift.
  return "shiftKey" in event && event.shiftKey === true;
}
