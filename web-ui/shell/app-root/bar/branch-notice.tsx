/*
 * Turns a branch notice into a badge. The fields are tested in order: a holding task gives a
 * button that opens it, a blocked branch gives one that stashes and switches, and otherwise the
 * message stands by itself. `Frame` supplies the colors, icon and dismiss button in each case.
 * Nothing is switched or stashed here; clicks go to the caller's callbacks.
 */
import type { ReactNode } from "react";
import { classNames } from "../../../kit/class-names.js";
import { Icon } from "../../../kit/icon.js";
import { toneBadgeClasses } from "../../../kit/tone.js";
import type { BranchNotice } from "./branch-switch-failure.js";

interface BranchNoticeBadgeProps {
  notice: BranchNotice;
  isBusy: boolean;
  onOpenTask: (taskId: string) => void;
  onStashAndSwitch: (branch: string) => void;
  onDismiss: () => void;
  className?: string;
}

/** Explains why the branch couldn't be switched and what to do, or where the user's changes are after a switch. */
export function BranchNoticeBadge(props: BranchNoticeBadgeProps) {
  const { notice, isBusy, onOpenTask, onStashAndSwitch, onDismiss, className } = props;
  const { message, isSwitched, heldByTask, blockedBranch } = notice;
  // The badge has its own wording with the id as a button, so the notice's full message goes into
  // the tooltip.
  if (heldByTask !== undefined) {
    return (
      <Frame title={message} onDismiss={onDismiss} className={className}>
        <Words>Can't switch — branch held by task</Words>
        <NoticeButton
          title={`Open task ${heldByTask}`}
          className="font-mono"
          onClick={() => onOpenTask(heldByTask)}
        >
          {heldByTask}
        </NoticeButton>
        <Words>. Complete or trash it first.</Words>
      </Frame>
    );
  }
  // The callback gets the branch from the notice, so it retries the one that was refused. `isBusy`
  // disables the button, so that a second click can't start another stash meanwhile.
  if (blockedBranch !== undefined) {
    return (
      <Frame title={message} onDismiss={onDismiss} className={className}>
        <Words>Working tree has uncommitted changes blocking the switch.</Words>
        <NoticeButton
          title="Stash all local changes (modified + untracked) and switch. Recover via `git stash pop` in the project repo."
          disabled={isBusy}
          onClick={() => onStashAndSwitch(blockedBranch)}
        >
          Stash + switch
        </NoticeButton>
      </Frame>
    );
  }
  // The only case that passes on `isSwitched`. The two above are refusals and rely on the default,
  // false.
  return (
    <Frame title={message} isSwitched={isSwitched} onDismiss={onDismiss} className={className}>
      <Words>{message}</Words>
    </Frame>
  );
}

interface FrameProps {
  title: string;
  isSwitched?: boolean;
  onDismiss: () => void;
  className?: string;
  children: ReactNode;
}

/**
 * With the role "status", screen readers announce the notice without moving the focus.
 * `isSwitched` chooses between "done" with a check and "blocked" with a warning. In a narrow
 * container the icon is hidden to leave room for the text.
 */
function Frame({ title, isSwitched = false, onDismiss, className, children }: FrameProps) {
  return (
    <div
      role="status"
      title={title}
      className={classNames(
        "flex h-6 min-w-0 items-center rounded-pill px-2 text-label @max-sm:px-1",
        toneBadgeClasses[isSwitched ? "done" : "blocked"],
        className,
      )}
    >
      <Icon name={isSwitched ? "check" : "warning"} className="mr-1.5 size-3.5! @max-sm:hidden" />
      {children}
      <NoticeButton title="Dismiss" aria-label="Dismiss" className="@sm:ml-1" onClick={onDismiss}>
        <Icon name="close" className="size-3!" />
      </NoticeButton>
    </div>
  );
}

/**
 * Long text is cut off with an ellipsis, while `NoticeButton` doesn't shrink, so the buttons stay
 * usable.
 */
function Words({ children }: { children: string }) {
  return <span className="min-w-0 truncate">{children}</span>;
}

/**
 * `className` is taken out of the rest, because the spread would otherwise replace the base
 * classes.
 */
function NoticeButton({ className = "", ...rest }: React.ComponentProps<"button">) {
  return (
    <button
      type="button"
      className={`-mr-1 h-6 shrink-0 rounded-control px-1 font-semibold underline underline-offset-2 hover:no-underline disabled:opacity-50 ${className}`}
      {...rest}
    />
  );
}
