import { Fragment, useCallback, useId, useMemo, useState } from "react";
import { DragArea } from "../../kit/drag/drag-area.js";
import { DragItem } from "../../kit/drag/drag-item.js";
import { DragList } from "../../kit/drag/drag-list.js";
import { orderAfterDrop } from "../../kit/drag/drag-order.js";
import { moveBetweenRows } from "../../kit/move-between-rows.js";
import { optionsOf, Select } from "../../kit/select.js";
import {
  normalizeSortMode,
  orderSessions,
  sessionGroupHeader,
  sessionKey,
  sessionSortModes,
} from "../session-order.js";
import { openFocusSession } from "../window-events.js";
import { useActiveSessions } from "./active-sessions.js";
import { manualOrder, sortMode } from "./panel-choices.js";
import { SessionRow } from "./session-row.js";
import type { ActiveSession } from "./session-snapshot.js";

export interface ActiveSessionRowsProps {
  /** The id of the open card. If none is open, that of the card whose terminal is active. */
  activeTaskId: string | null;
  onNavigate: (projectId: string, taskId: string) => void;
}

/** Lists all active sessions in the order that the user chose. */
export function ActiveSessionRows({ activeTaskId, onNavigate }: ActiveSessionRowsProps) {
  const { sessions, emptyText, dismiss, canDismiss } = useActiveSessions();
  const mode = sortMode.use();
  const order = manualOrder.use();
  const { rows, dividerIndex } = useMemo(() => orderSessions(sessions, mode, order), [sessions, mode, order]);
  const open = useCallback(
    ({ kind, projectSlug, taskId }: ActiveSession) =>
      kind === "focus" ? openFocusSession(taskId) : onNavigate(projectSlug, taskId),
    [onNavigate],
  );
  const canDrag = mode === "manual";
  /**
   * The key of the row that last had the focus. Tab only reaches this row, because there may be dozens, and the board
   * comes after them.
   */
  const [last, setLast] = useState("");
  const keys = rows.map(sessionKey);
  const held = keys.includes(last) ? last : keys[0];
  const hintId = useId();
  return (
    <>
      <div className="sticky top-0 z-1 flex items-center gap-2 bg-surface-1 pr-2 pb-1.5 pl-4">
        <span className="text-label text-faint" aria-hidden="true">
          Order
        </span>
        <Select
          aria-label="Order"
          value={mode}
          onChange={(event) => sortMode.set(normalizeSortMode(event.target.value))}
          className="h-7! text-label!"
        >
          {optionsOf(sessionSortModes)}
        </Select>
      </div>
      {rows.length === 0 && emptyText && <p className="px-4 py-1.5 text-muted">{emptyText}</p>}
      <p id={hintId} hidden>
        Arrow keys go from row to row.
      </p>
      <DragArea
        disabled={!canDrag}
        // Stores the position of all sessions, and not just of the moved one, which would otherwise jump to the top.
        onDrop={(drop) => manualOrder.set(orderAfterDrop(keys, drop.id, drop))}
      >
        <DragList
          id="sessions"
          kind="session"
          label="Active Sessions"
          className="flex flex-col gap-0.5 px-2 pb-2"
          onKeyDown={(event) => {
            if (event.target instanceof Element && event.target.matches("[data-row]")) moveBetweenRows(event);
          }}
        >
          {rows.map((row, at) => {
            const header = at === dividerIndex ? "Not ordered" : sessionGroupHeader(mode, row, rows[at - 1]);
            return (
              <Fragment key={sessionKey(row)}>
                {header && (
                  <h4 className="truncate px-2 pt-2 pb-0.5 text-label text-faint first:pt-0" title={header}>
                    {header}
                  </h4>
                )}
                <DragItem id={sessionKey(row)} label={row.taskTitle} onFocus={() => setLast(sessionKey(row))}>
                  <SessionRow
                    row={row}
                    isOpen={row.taskId === activeTaskId}
                    namesProject={mode !== "project"}
                    canHide={canDismiss(row)}
                    canDrag={canDrag}
                    isHeld={sessionKey(row) === held}
                    hintId={hintId}
                    onOpen={open}
                    onHide={dismiss}
                  />
                </DragItem>
              </Fragment>
            );
          })}
        </DragList>
      </DragArea>
    </>
  );
}
