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
import { nameOf } from "./row-place.js";

export interface RowList {
  /** Makes this row the one that Tab reaches. It gets the focus too, if that is in the list. */
  hold(key: string): void;
}

interface RowsInSightProps<Row> extends Omit<HTMLAttributes<HTMLDivElement>, "children"> {
  rows: readonly Row[];
  keyOf: (row: Row) => string;
  /** Of each row. */
  heightRem: number;
  /** What of a row takes the focus is marked `data-row`. Only the held row's buttons are stops of the Tab key. */
  draw: (row: Row, isHeld: boolean) => ReactNode;
  /** Whether the keyboard has anything to do there. */
  isStop?: (row: Row) => boolean;
  /** Which of them Tab reaches at first; the first one without this. */
  isBeginning?: (row: Row) => boolean;
  /** For keys beyond those that go from row to row. */
  onRowKey?: (event: KeyboardEvent<HTMLElement>, row: Row) => void;
  list?: Ref<RowList>;
}

const anyRow = () => true;

/**
 * A scrolling list of rows that are all equally high. There may be ten thousands of them, so only those in sight are on
 * the page. Up, down, Home and End go from row to row. One that goes while it has the focus leaves it to the same button of
 * its neighbour.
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
  /** What has the focus in the list, or had it until it went with its row. */
  const focused = useRef<Element | null>(null);
  /** The rows among which that was. */
  const lastRows = useRef(rows);
  /** The row that is to get the focus once it is drawn. */
  const wanted = useRef<string | null>(null);
  /** One that was asked for before it came, such as a file by its new name. */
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
    // Browsers tell also of an element that is just being removed. That one has not been left by the user.
    const leave = ({ target }: FocusEvent) =>
      queueMicrotask(() => {
        if (target === focused.current && focused.current?.isConnected) focused.current = null;
      });
    // React keeps to itself what a closing dialog gives back.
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
    const left = lost && comingAt < 0 ? heirOf(lastRows.current, isHeld, rows, { keyOf, isBeginning }) : -1;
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
    // biome-ignore lint/a11y/noStaticElementInteractions: callers give the role; the keys belong to the rows inside.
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

/** Rows come and go by so many at a time, which is also how many are drawn beyond each edge. */
const STEP = 24;

/** The rows to be drawn, as a half-open range that may go beyond the last one. */
function useSight(scroller: RefObject<HTMLDivElement | null>, heightRem: number) {
  const [sight, setSight] = useState({ first: 0, end: 2 * STEP });
  useLayoutEffect(() => {
    const element = scroller.current;
    const content = element?.firstElementChild;
    if (!element || !content) return;
    const look = () => {
      const { scrollTop, clientHeight } = element;
      // Hidden, it keeps what it shows.
      if (clientHeight === 0) return;
      const remPx = Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
      const stepPx = STEP * heightRem * remPx;
      const first = Math.max(0, Math.floor(scrollTop / stepPx) - 1) * STEP;
      const end = (Math.ceil((scrollTop + clientHeight) / stepPx) + 1) * STEP;
      setSight((last) => (last.first === first && last.end === end ? last : { first, end }));
    };
    // It tells of the beginning too, and of another text size by the content.
    const observer = new ResizeObserver(look);
    observer.observe(element);
    observer.observe(content);
    element.addEventListener("scroll", look, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", look);
    };
  }, [scroller, heightRem]);
  return sight;
}

type IsStop<Row> = (row: Row) => boolean;

/**
 * Where the next row is that stood below one that has gone, else above it. What has its old number by now may have come
 * from elsewhere, or be the button for all of them. -1 without one.
 */
function heirOf<Row>(
  before: readonly Row[],
  isGone: IsStop<Row>,
  rows: readonly Row[],
  { keyOf, isBeginning }: { keyOf: (row: Row) => string; isBeginning: IsStop<Row> },
): number {
  const goneAt = before.findIndex(isGone);
  if (goneAt < 0) return -1;
  const places = new Map(rows.map((row, index) => [keyOf(row), isBeginning(row) ? index : -1]));
  const isLeft = (row: Row) => (places.get(keyOf(row)) ?? -1) >= 0;
  const heir = before.slice(goneAt).find(isLeft) ?? before.slice(0, goneAt).findLast(isLeft);
  return heir ? (places.get(keyOf(heir)) ?? -1) : -1;
}

/** At the place itself, else below it, else above. */
function nearestStop<Row>(rows: readonly Row[], at: number, isStop: IsStop<Row>): number {
  const below = rows.findIndex((row, index) => index >= at && isStop(row));
  return below >= 0 ? below : rows.findLastIndex(isStop);
}

/** -1 for a key that leads nowhere. */
export function nextStop<Row>(key: string, rows: readonly Row[], at: number, isStop: IsStop<Row>): number {
  if (key === "ArrowDown") return rows.findIndex((row, index) => index > at && isStop(row));
  if (key === "ArrowUp") return rows.findLastIndex((row, index) => index < at && isStop(row));
  if (key === "Home") return rows.findIndex(isStop);
  return key === "End" ? rows.findLastIndex(isStop) : -1;
}
