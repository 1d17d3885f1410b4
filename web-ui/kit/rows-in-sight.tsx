import {
  type HTMLAttributes,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  type RefObject,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { classNames } from "./class-names.js";
import { topmostModal } from "./layer.js";
import { nameOf } from "./row-position.js";

export interface RowList {
  /** Makes Tab stop at this row. If the focus is in the list, it moves to the row. */
  hold(key: string): void;
}

interface RowsInSightProps<Row> extends Omit<HTMLAttributes<HTMLDivElement>, "children"> {
  rows: readonly Row[];
  keyOf: (row: Row) => string;
  /** The height of each row. */
  heightRem: number;
  /**
   * Renders a row. The element that takes the focus must have `data-row`. `isHeld` is only true for the row that Tab
   * stops at. The buttons of all other rows need a `tabIndex` of -1.
   */
  draw: (row: Row, isHeld: boolean) => ReactNode;
  /** Whether the keyboard stops at this row. Defaults to yes. */
  isStop?: (row: Row) => boolean;
  /**
   * Whether Tab may stop at this row if the user hasn't chosen it. At the start, Tab stops at the first such row. If
   * the chosen row was removed, it stops at the nearest one. Defaults to `isStop`.
   */
  isBeginning?: (row: Row) => boolean;
  /** Called for keys that don't move between rows. */
  onRowKey?: (event: KeyboardEvent<HTMLElement>, row: Row) => void;
  list?: Ref<RowList>;
}

const anyRow = () => true;

/**
 * A scrolling list of rows with the same height. There may be tens of thousands, so only those near the visible part
 * are in the page. The up and down arrow keys, Home and End move between rows. If a row is removed while it has the
 * focus, the same button of its neighbour gets it.
 */
export function RowsInSight<Row>(props: RowsInSightProps<Row>) {
  const {
    rows,
    keyOf,
    heightRem,
    draw,
    isStop = anyRow,
    isBeginning = isStop,
    onRowKey,
    list,
    className,
    ...rest
  } = props;
  const hintId = useId();
  const scroller = useRef<HTMLDivElement>(null);
  const sight = useSight(scroller, heightRem);
  const [held, setHeld] = useState({ key: "", index: 0 });
  /** The element in the list that has the focus, or had it until it was removed with its row. */
  const focused = useRef<Element | null>(null);
  /** The rows at the time when the `focused` element still existed. */
  const lastRows = useRef(rows);
  /** The key of the row that gets the focus once it is rendered. */
  const wanted = useRef<string | null>(null);
  /** The key of a row that was requested before it existed, such as a file by its new name. */
  const coming = useRef<string | null>(null);

  const isHeld = (row: Row | undefined) => row !== undefined && keyOf(row) === held.key;
  const known = isHeld(rows[held.index]) ? held.index : rows.findIndex(isHeld);
  const wantedAt = held.key === "" ? rows.findIndex(isBeginning) : known;
  const isHeir = rows.some(isBeginning) ? isBeginning : isStop;
  const at = wantedAt >= 0 ? wantedAt : nearestStop(rows, held.index, isHeir);

  const hold = (key: string, index: number) => {
    wanted.current = key;
    setHeld({ key, index });
  };
  useImperativeHandle(list, () => ({
    hold: (key) => {
      wanted.current = focused.current ? key : null;
      coming.current = key;
      setHeld(({ index }) => ({ key, index }));
    },
  }));
  const noteFocus = useEffectEvent((target: Element) => {
    const index = Number(target.closest("[data-at]")?.getAttribute("data-at") ?? -1);
    const row = rows[index];
    if (!row) return;
    focused.current = target;
    wanted.current = null;
    setHeld({ key: keyOf(row), index });
  });
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const enter = ({ target }: FocusEvent) => target instanceof Element && noteFocus(target);
    // Browsers also report an element that is being removed, but then the user hasn't left it.
    const leave = ({ target }: FocusEvent) =>
      queueMicrotask(() => {
        if (target === focused.current && focused.current?.isConnected) focused.current = null;
      });
    // Uses the element's own events, because React doesn't report it when a closing dialog gives the focus back.
    element.addEventListener("focusin", enter);
    element.addEventListener("focusout", leave);
    return () => {
      element.removeEventListener("focusin", enter);
      element.removeEventListener("focusout", leave);
    };
  }, []);
  useLayoutEffect(() => {
    const isGone = focused.current?.isConnected === false && !topmostModal();
    const lost = isGone && document.activeElement === document.body ? focused.current : null;
    if (isGone) focused.current = null;
    const comingAt = coming.current === null ? -1 : rows.findIndex((one) => keyOf(one) === coming.current);
    if (comingAt >= 0) coming.current = null;
    const left =
      lost && comingAt < 0 ? findSuccessor(lastRows.current, isHeld, rows, { keyOf, isBeginning }) : -1;
    if (focused.current?.isConnected !== false) lastRows.current = rows;
    const row = rows[at];
    if (!row || (!lost && wanted.current !== keyOf(row))) return;
    const heir = lost ? Math.max(comingAt, left) : -1;
    const line = scroller.current?.querySelector(`[data-at="${heir >= 0 ? heir : at}"]`);
    const buttons = [...(line?.querySelectorAll("button") ?? [])];
    const same = lost && buttons.find((button) => nameOf(button) === nameOf(lost));
    (same ?? line?.querySelector<HTMLElement>("[data-row]"))?.focus();
  });

  const drawn = rows
    .slice(sight.first, sight.end)
    .map((row, offset) => ({ row, index: sight.first + offset }));
  const away = rows[at];
  if (away && at < sight.first) drawn.unshift({ row: away, index: at });
  if (away && at >= sight.end) drawn.push({ row: away, index: at });
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: callers give the role; the rows inside handle the keys.
    <div
      aria-describedby={hintId}
      {...rest}
      ref={scroller}
      onKeyDown={(event) => {
        const row = rows[at];
        if (row) onRowKey?.(event, row);
        if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
        const next = nextStop(event.key, rows, at, isStop);
        const nextRow = rows[next];
        if (!nextRow) return;
        event.preventDefault();
        hold(keyOf(nextRow), next);
      }}
      className={classNames("min-h-0 flex-1 overflow-x-hidden overflow-y-auto", className)}
    >
      <div className="relative" style={{ height: `${rows.length * heightRem}rem` }}>
        {drawn.map(({ row, index }) => (
          <div
            key={keyOf(row)}
            data-at={index}
            className="absolute inset-x-0"
            style={{ top: `${index * heightRem}rem`, height: `${heightRem}rem` }}
          >
            {draw(row, index === at)}
          </div>
        ))}
      </div>
      <p id={hintId} hidden>
        Arrow keys go from row to row.
      </p>
    </div>
  );
}

/**
 * Rows are added and removed this many at a time. At least as many are rendered beyond each edge of the visible part.
 */
const STEP = 24;

/** Returns the range of rows to render. The end is exclusive, and may be beyond the last row. */
function useSight(scroller: RefObject<HTMLDivElement | null>, heightRem: number) {
  const [sight, setSight] = useState({ first: 0, end: 2 * STEP });
  useLayoutEffect(() => {
    const element = scroller.current;
    const content = element?.firstElementChild;
    if (!element || !content) return;
    const measure = () => {
      const { scrollTop, clientHeight } = element;
      // A hidden list keeps the rows that it has.
      if (clientHeight === 0) return;
      const remPx = Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
      const stepPx = STEP * heightRem * remPx;
      const first = Math.max(0, Math.floor(scrollTop / stepPx) - 1) * STEP;
      const end = (Math.ceil((scrollTop + clientHeight) / stepPx) + 1) * STEP;
      setSight((last) => (last.first === first && last.end === end ? last : { first, end }));
    };
    // Also observe the content, because its size changes with the size of the text. The observer reports the initial
    // sizes too, so it also starts the first measurement.
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    observer.observe(content);
    element.addEventListener("scroll", measure, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", measure);
    };
  }, [scroller, heightRem]);
  return sight;
}

type IsStop<Row> = (row: Row) => boolean;

/**
 * Returns the index of the row that gets the focus after a removed one: the next row below it that still exists, else
 * the next one above. Doesn't use the old index, because the row there may be new, or a button for all rows. -1 if
 * there is none.
 */
function findSuccessor<Row>(
  before: readonly Row[],
  isGone: IsStop<Row>,
  rows: readonly Row[],
  { keyOf, isBeginning }: { keyOf: (row: Row) => string; isBeginning: IsStop<Row> },
): number {
  const goneAt = before.findIndex(isGone);
  if (goneAt < 0) return -1;
  const positions = new Map(rows.map((row, index) => [keyOf(row), isBeginning(row) ? index : -1]));
  const isLeft = (row: Row) => (positions.get(keyOf(row)) ?? -1) >= 0;
  const heir = before.slice(goneAt).find(isLeft) ?? before.slice(0, goneAt).findLast(isLeft);
  return heir ? (positions.get(keyOf(heir)) ?? -1) : -1;
}

/**
 * Returns the first row from this index on that the keyboard stops at, else the last one above. -1 if there is none.
 */
function nearestStop<Row>(rows: readonly Row[], at: number, isStop: IsStop<Row>): number {
  const below = rows.findIndex((row, index) => index >= at && isStop(row));
  return below >= 0 ? below : rows.findLastIndex(isStop);
}

/** Returns the index of the row that a key leads to. -1 if it leads nowhere. */
export function nextStop<Row>(key: string, rows: readonly Row[], at: number, isStop: IsStop<Row>): number {
  if (key === "ArrowDown") return rows.findIndex((row, index) => index > at && isStop(row));
  if (key === "ArrowUp") return rows.findLastIndex((row, index) => index < at && isStop(row));
  if (key === "Home") return rows.findIndex(isStop);
  return key === "End" ? rows.findLastIndex(isStop) : -1;
}
