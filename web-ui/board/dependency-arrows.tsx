import { type RefObject, useEffect, useState } from "react";
import { useMarks } from "./board-marks.js";
import type { Dependency } from "./board-records.js";

/** How often the cards are measured again, because polls, searches and scrolling move them. */
const MEASURE_MS = 500;

const COLOR = "#58a6ff";

interface Line {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

interface DependencyArrowsProps {
  /** The element that contains all columns and scrolls horizontally. The arrows are drawn over it. */
  board: RefObject<HTMLElement | null>;
  dependencies: readonly Dependency[];
}

/**
 * Draws arrows between the card under the pointer, the cards that it waits for, and those that wait for it. If the
 * pointer is on no card, uses the card that the user is linking from.
 */
export function DependencyArrows({ board, dependencies }: DependencyArrowsProps) {
  const cardId = useMarks(({ hovered, source }) => hovered ?? source);
  const [lines, setLines] = useState<readonly Line[]>([]);

  useEffect(() => {
    const own =
      cardId === null ? [] : dependencies.filter(({ from, to }) => from === cardId || to === cardId);
    const measure = () => {
      const element = board.current;
      const next = element ? own.flatMap((dependency) => lineOf(dependency, element) ?? []) : [];
      setLines((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next));
    };
    measure();
    if (own.length === 0) return;
    const timer = setInterval(measure, MEASURE_MS);
    return () => clearInterval(timer);
  }, [cardId, dependencies, board]);

  if (lines.length === 0) return null;
  return (
    <svg aria-hidden="true" className="pointer-events-none absolute inset-0 z-1 size-full overflow-visible">
      <defs>
        <marker id="dep-arrow" markerWidth="8" markerHeight="6" refX="8" refY="3" orient="auto">
          <polygon points="0 0, 8 3, 0 6" fill={COLOR} />
        </marker>
      </defs>
      {lines.map((line) => (
        <line
          key={Object.values(line).join(" ")}
          {...line}
          stroke={COLOR}
          strokeWidth={1.5}
          strokeDasharray="6 4"
          opacity={0.5}
          markerEnd="url(#dep-arrow)"
        />
      ))}
    </svg>
  );
}

/**
 * Returns a line from the right edge of the blocking card to the left edge of the waiting one. Null if one of them
 * isn't on the board.
 */
function lineOf({ from, to }: Dependency, board: HTMLElement): Line | null {
  const first = positionOf(from, board);
  const second = positionOf(to, board);
  if (!first || !second) return null;
  const { left, top } = board.getBoundingClientRect();
  return { x1: first.right - left, y1: first.middle - top, x2: second.left - left, y2: second.middle - top };
}

/**
 * Returns a card's position. Null if the card isn't shown. If it is scrolled out of view, uses the end of its list
 * where it disappeared.
 */
function positionOf(cardId: string, board: HTMLElement) {
  const card = board.querySelector(`[data-card="${CSS.escape(cardId)}"]`);
  const list = card?.parentElement?.getBoundingClientRect();
  if (!card || !list) return null;
  const { left, right, top, bottom } = card.getBoundingClientRect();
  return { left, right, middle: Math.min(Math.max((top + bottom) / 2, list.top), list.bottom) };
}
