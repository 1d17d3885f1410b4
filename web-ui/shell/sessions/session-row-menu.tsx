/*
 * Shows the menu of a session row at a point in the window, with entries that depend on the row's
 * kind, state and column. It carries out nothing itself: choosing an entry closes the menu and
 * then calls the callback that the row has passed. "Move to" appears once the columns have loaded
 * and at least one target is left.
 */
import { type ReactNode, useEffect, useRef } from "react";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { rpc } from "../../kit/rpc.js";
import { TURN_INTO_SKILL_LABEL } from "../session-actions.js";
import { useCanTurnIntoSkill } from "../session-procedures.js";
import type { ActiveSession } from "./session-snapshot.js";
import { sessionRowActions } from "./session-status.js";

/**
 * Opening the menu again within a minute uses the cached columns without asking the server.
 */
const FRESH_MS = 60_000;
const MENU_HEIGHT_REM = 20;

export interface SessionRowMenuProps {
  row: ActiveSession;
  /** The position in the window at which the menu opens. */
  anchor: { x: number; y: number };
  canHide: boolean;
  onClose: () => void;
  onRename: () => void;
  onHide: () => void;
  onPause: () => void;
  onComplete: () => void;
  onMove: (column: { id: string; title: string }) => void;
  onTurnIntoSkill: () => void;
}

export function SessionRowMenu(props: SessionRowMenuProps) {
  const { row, anchor, canHide, onClose } = props;
  const isCard = row.kind === "card" && row.projectSlug !== "";
  const { canPause, canComplete } = sessionRowActions(row);
  const canTurnIntoSkill = useCanTurnIntoSkill(row.projectSlug, row.taskId, {
    state: row.state,
    isWanted: isCard,
  });
  const columns = rpc.board.getColumns.useQuery(
    { slug: row.projectSlug },
    { enabled: isCard, staleTime: FRESH_MS },
  ).data;
  // Leaves out the trash and the column that the card is already in. With columns A, B and the
  // trash, a card in A can only move to B. Empty while the columns are loading.
  const targets = (columns ?? []).filter(({ id }) => id !== row.columnId && id !== TRASH_COLUMN);

  // `FloatingPanel` takes an element as its trigger, so this empty span stands at the anchor's
  // coordinates.
  const point = useRef<HTMLSpanElement>(null);
  const list = useRef<HTMLDivElement>(null);
  // Focuses the first entry when the menu opens. "Rename" has no condition, so there is one even
  // before the columns arrive. Runs only once, so columns that load later don't pull the focus
  // back.
  useEffect(() => {
    list.current?.querySelector<HTMLElement>("[data-row]")?.focus({ preventScroll: true });
  }, []);
  const entry = (label: ReactNode, onSelect: () => void, key?: string) => (
    <button
      key={key}
      type="button"
      role="menuitem"
      data-row=""
      tabIndex={-1}
      onClick={() => {
        // Closes first, because the row's `onClose` puts the focus on the menu button. In the
        // other order, that would come after whatever `onSelect` has focused or opened.
        onClose();
        onSelect();
      }}
      className="focus-inset flex min-h-8 w-full items-center rounded-control px-2.5 text-left transition-colors hover:bg-surface-2 focus:bg-surface-2"
    >
      {label}
    </button>
  );
  return (
    <>
      <span ref={point} className="fixed" style={{ left: anchor.x, top: anchor.y }} />
      <FloatingPanel
        role="menu"
        aria-label={`Actions for ${row.taskTitle}`}
        trigger={point}
        onClose={onClose}
        // Reserves the full height, because the columns are only loaded after the menu has opened.
        heightRem={MENU_HEIGHT_REM}
        className="max-w-72 min-w-48"
      >
        <div ref={list}>
          {entry("Rename", props.onRename)}
          {canPause && entry("Pause", props.onPause)}
          {canComplete && entry("Complete", props.onComplete)}
          {canTurnIntoSkill && entry(TURN_INTO_SKILL_LABEL, props.onTurnIntoSkill)}
          {canHide && entry("Hide from this list", props.onHide)}
          {targets.length > 0 && (
            <>
              <p className="mt-1 border-t border-hairline px-2.5 pt-2 pb-1 text-label text-faint">Move to</p>
              {targets.map((column) =>
                entry(
                  <span className="truncate">{column.title}</span>,
                  () => props.onMove(column),
                  column.id,
                ),
              )}
            </>
          )}
        </div>
      </FloatingPanel>
    </>
  );
}
