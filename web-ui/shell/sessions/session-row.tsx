/*
 * Renders one row of the list: a wide button that opens the session, with small buttons over its
 * right edge that appear on hover or focus, and a menu. The row itself only remembers where its
 * menu is open and whether a name field has taken its place. Opening and hiding go to the parent
 * through callbacks, while pausing, completing and moving call `session-commands.ts` directly and
 * aren't awaited. The promise of a rename goes to the name field instead.
 */
import { memo, type ReactNode, useRef, useState } from "react";
import { Badge } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { useDragHint } from "../../kit/drag/drag-context.js";
import { Icon } from "../../kit/icon.js";
import { ownEvent } from "../../kit/own-events.js";
import { ToneStripe } from "../../kit/surface-card.js";
import { RenameField } from "../rename-field.js";
import { useTurnIntoSkill } from "../session-procedures.js";
import { completeSession, moveSession, pauseSession, renameSession } from "./session-commands.js";
import { SessionRowMenu } from "./session-row-menu.js";
import type { ActiveSession } from "./session-snapshot.js";
import { backgroundWorkLabel, sessionStatus } from "./session-status.js";

export interface SessionRowProps {
  row: ActiveSession;
  /** Whether the session's card or terminal is open. */
  isOpen: boolean;
  /** Whether the row shows the project's name. Not needed if a heading above the row already does. */
  namesProject: boolean;
  /**
   * Controls both the small hide button and the entry in the menu.
   */
  canHide: boolean;
  /**
   * Marks the row's button as a drag grip and adds the drag hint to its description.
   */
  canDrag: boolean;
  /** Whether Tab reaches this row. */
  isHeld: boolean;
  /** The id of the element that explains how to reach the other rows. */
  hintId: string;
  /**
   * `memo` compares this and `onHide` by identity. The parent must pass the same functions each
   * time, or all rows render again with it.
   */
  onOpen: (row: ActiveSession) => void;
  onHide: (row: ActiveSession) => void;
}

/** Memoized, so that it only renders again when its own session changes. */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { row, canHide, isHeld, onHide } = props;
  // Where the menu is open, in window coordinates, or null while it is closed.
  const [menuAt, openMenuAt] = useState<{ x: number; y: number } | null>(null);
  // "shown again" looks the same as "shown", but the row's button takes the focus. It follows a
  // rename that was ended by key. After any other ending, the focus isn't moved, since the user
  // may have clicked elsewhere.
  const [mode, setMode] = useState<"shown" | "renamed" | "shown again">("shown");
  const menuButton = useRef<HTMLButtonElement>(null);
  const turnIntoSkill = useTurnIntoSkill(row.projectSlug, row.taskId);
  const { taskTitle: title } = row;
  // Comes after the hooks, because it returns early. The field replaces the whole row, including
  // the menu button.
  if (mode === "renamed") {
    return (
      <RenameField
        label={`Name of ${title}`}
        title={title}
        onRename={(wanted) => renameSession(row, wanted)}
        onClose={(isByKey) => setMode(isByKey ? "shown again" : "shown")}
        className="h-8!"
      />
    );
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu's button does the same for the keyboard.
    <div
      className="group/row relative"
      onContextMenu={ownEvent((event) => {
        // Keeps the browser's own context menu from opening as well.
        event.preventDefault();
        openMenuAt({ x: event.clientX, y: event.clientY });
      })}
    >
      <RowButton {...props} takesFocus={mode === "shown again"} />
      <div className="absolute top-1 right-1 flex opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100">
        <SmallButton
          ref={menuButton}
          title="Rename or hide"
          label={`Actions for ${title}`}
          isMenu
          isHeld={isHeld}
          isOpen={menuAt !== null}
          onClick={() => {
            // Opens the menu at the button's lower left corner. A box with left 200 and bottom 48
            // gives x 200 and y 48, in the same window coordinates as the pointer position of a
            // right click.
            const box = menuButton.current?.getBoundingClientRect();
            if (box) openMenuAt({ x: box.left, y: box.bottom });
          }}
        >
          <Icon name="menu-dots" />
        </SmallButton>
        {canHide && (
          <SmallButton
            title="Hide from this list (does not stop the session)"
            label={`Hide ${title} from the sessions list`}
            isHeld={isHeld}
            onClick={() => onHide(row)}
          >
            <Icon name="close" />
          </SmallButton>
        )}
      </div>
      {menuAt && (
        <SessionRowMenu
          row={row}
          anchor={menuAt}
          canHide={canHide}
          onClose={() => {
            // The focused entry vanishes with the menu, so the focus goes back to the button.
            // Otherwise keyboard users would lose their place in the list.
            openMenuAt(null);
            menuButton.current?.focus({ preventScroll: true });
          }}
          onRename={() => setMode("renamed")}
          onHide={() => onHide(row)}
          onPause={() => void pauseSession(row)}
          onComplete={() => void completeSession(row)}
          onMove={(column) => void moveSession(row, column)}
          onTurnIntoSkill={turnIntoSkill.start}
        />
      )}
    </div>
  );
});

interface RowButtonProps extends SessionRowProps {
  /** Whether the row takes the focus when it appears, because it replaces a name field that had the focus. */
  takesFocus: boolean;
}

function RowButton(props: RowButtonProps) {
  const { row, isOpen, namesProject, canDrag, isHeld, hintId, onOpen, takesFocus } = props;
  const hint = useDragHint();
  const { tone, label, pulse, isTold } = sessionStatus(row);
  // Background work is only told while the session runs. In another state it is left out, even if
  // the row still carries it.
  const work = row.state === "running" ? backgroundWorkLabel(row.backgroundWork) : null;
  const project = row.projectName || row.projectSlug;
  // Skips an empty project, so that the tooltip doesn't begin with a separator. "Shop" and
  // "Review" give "Shop · Review".
  const location = [project, label].filter(Boolean).join(" · ");
  const isFocus = row.kind === "focus";
  const details = (
    <>
      {namesProject && project && <span className="truncate">{project}</span>}
      {isFocus && <Badge className="px-1.5! py-0! font-medium!">Focus</Badge>}
      {work && (
        <span className="shrink-0 text-running" title={row.backgroundWork?.descriptions.join("\n")}>
          {work}
        </span>
      )}
      {isTold && (
        <Badge tone={tone} className="px-1.5! py-0! font-medium!">
          {label}
        </Badge>
      )}
    </>
  );
  // Repeats the conditions of the parts in `details`, because a fragment counts as true even if
  // nothing in it renders. A new part needs its condition here too, or it stays hidden when it is
  // the only one. A card in review without a project name or background work has just the title
  // line.
  const hasDetails = (namesProject && project) || isFocus || work || isTold;
  return (
    <button
      type="button"
      // biome-ignore lint/a11y/noAutofocus: the field that it comes back for had the focus.
      autoFocus={takesFocus}
      data-drag-grip={canDrag ? "" : undefined}
      data-row=""
      tabIndex={isHeld ? 0 : -1}
      aria-describedby={canDrag ? `${hintId} ${hint}` : hintId}
      aria-current={isOpen ? "true" : undefined}
      title={isOpen ? `${location} (currently open)` : location}
      onClick={() => onOpen(row)}
      className={classNames(
        "focus-inset relative flex min-h-8 w-full flex-col justify-center gap-0.5 rounded-control px-2 py-1.5 text-left transition-colors",
        isOpen ? "bg-accent-soft" : "group-hover/row:bg-surface-2",
      )}
    >
      <ToneStripe tone={tone} pulse={pulse} />
      <span className="w-full truncate group-focus-within/row:pr-13 group-hover/row:pr-13">
        {row.taskTitle}
      </span>
      {!isTold && <span className="sr-only">{label}</span>}
      {hasDetails && (
        <span
          className={classNames(
            "flex w-full min-w-0 items-center gap-1.5 text-label",
            isOpen ? "text-ink" : "text-faint",
          )}
        >
          {details}
        </span>
      )}
    </button>
  );
}

interface SmallButtonProps {
  title: string;
  /**
   * The button's name for screen readers. The callers put the session's title in it, because the
   * tooltip is the same in each row.
   */
  label: string;
  /**
   * Only the buttons of the held row can be reached by Tab, so Tab doesn't stop at the buttons of
   * each row in the list.
   */
  isHeld: boolean;
  /**
   * Announces the button as one that opens a menu. Without it, `isOpen` has no effect.
   */
  isMenu?: boolean;
  isOpen?: boolean;
  onClick: () => void;
  ref?: React.Ref<HTMLButtonElement>;
  children: ReactNode;
}

function SmallButton(props: SmallButtonProps) {
  const { title, label, isHeld, isMenu, isOpen, onClick, ref, children } = props;
  return (
    <button
      ref={ref}
      type="button"
      title={title}
      tabIndex={isHeld ? 0 : -1}
      aria-label={label}
      aria-haspopup={isMenu ? "menu" : undefined}
      aria-expanded={isMenu ? isOpen : undefined}
      onClick={onClick}
      className="flex size-6 items-center justify-center rounded-control text-muted transition-colors hover:bg-hairline hover:text-ink"
    >
      {children}
    </button>
  );
}
