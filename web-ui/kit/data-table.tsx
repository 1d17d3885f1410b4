import { type ReactNode, useEffect, useRef } from "react";
import { classNames } from "./class-names.js";
import { ownEvent } from "./own-events.js";

export interface Column<Row> {
  key: string;
  label: string;
  isNumber?: boolean;
  cell: (row: Row, index: number) => ReactNode;
  className?: string;
}

interface DataTableProps<Row, Key extends string> {
  label: string;
  columns: readonly (Column<Row> & { key: Key })[];
  rows: readonly Row[];
  keyOf: (row: Row) => string;
  /** The text to show if there are no rows. */
  empty: string;
  /** Called for a click on the row beside its controls. One of the controls must do the same, for keyboard users. */
  onOpenRow?: (row: Row) => void;
  /**
   * For a table that shows more rows as the user scrolls. Called shortly before the end is visible; undefined if there
   * are no more rows.
   */
  onEndInSight?: () => void;
  /** How the caller has sorted the rows. If given, a click on a column's heading calls `onSort`. */
  sort?: { key: Key; direction: "asc" | "desc"; onSort: (key: Key) => void };
}

/** A table that scrolls horizontally if it is wider than its parent. */
export function DataTable<Row, Key extends string>(props: DataTableProps<Row, Key>) {
  const { label, columns, rows, keyOf, empty, sort, onOpenRow, onEndInSight } = props;
  return (
    <div className="fade-end focus-inset overflow-x-auto rounded-card border border-hairline bg-surface-1">
      <table aria-label={label} className="w-full border-collapse text-left">
        <thead>
          <tr>
            {columns.map(({ key, label: heading, isNumber }) => {
              const direction = sort?.key === key ? sort.direction : null;
              const mark = direction && (direction === "asc" ? " ▲" : " ▼");
              return (
                <th
                  key={key}
                  scope="col"
                  aria-sort={direction ? (direction === "asc" ? "ascending" : "descending") : undefined}
                  className={classNames(
                    "px-3.5 py-2 text-label font-medium whitespace-nowrap text-muted",
                    isNumber && "text-right",
                  )}
                >
                  {sort ? (
                    <button
                      type="button"
                      onClick={() => sort.onSort(key)}
                      className="transition-colors hover:text-ink"
                    >
                      {heading}
                      {mark}
                    </button>
                  ) : (
                    heading
                  )}
                </th>
              );
            })}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr
              key={keyOf(row)}
              onClick={ownEvent(
                onOpenRow &&
                  (({ target }) => target instanceof Element && !isControl(target) && onOpenRow(row)),
              )}
              className={classNames(
                "border-t border-hairline",
                onOpenRow && "cursor-pointer transition-colors hover:bg-surface-2",
              )}
            >
              {columns.map(({ key, isNumber, cell, className }) => (
                <td
                  key={key}
                  className={classNames(
                    "px-3.5 py-2 align-baseline",
                    isNumber && "digits text-right",
                    className,
                  )}
                >
                  {cell(row, index)}
                </td>
              ))}
            </tr>
          ))}
          {rows.length === 0 && (
            <tr className="border-t border-hairline">
              <td colSpan={columns.length} className="px-3.5 py-6 text-center text-muted">
                {empty}
              </td>
            </tr>
          )}
        </tbody>
      </table>
      {onEndInSight && <End key={rows.length} onInSight={onEndInSight} />}
    </div>
  );
}

/** Calls `onInSight` shortly before the table's end is visible, so that the next rows are there in time. */
function End({ onInSight }: { onInSight: () => void }) {
  const mark = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!mark.current) return;
    const observer = new IntersectionObserver((entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) onInSight();
    });
    observer.observe(mark.current);
    return () => observer.disconnect();
  }, [onInSight]);
  return (
    <div className="relative" aria-hidden>
      <div ref={mark} className="pointer-events-none absolute bottom-0 h-240 w-px" />
    </div>
  );
}

const isControl = (element: Element) => element.closest("button, input, select, label, a, [role]") !== null;
