/*
 * Draws a dot for each person, with hours to the right and tokens upwards, both on logarithmic
 * scales. `logScaleTicks` gives the powers of ten around the data, and `shareOf` places values
 * between the first and last of them, so dots and grid lines use the same scale. Hours and tokens
 * must be above zero, because zero has no logarithm; `hoursTokensPoints` leaves out such rows.
 * Names that would overlap are omitted, but hovering over a dot still shows its person and
 * figures.
 */
import { useState } from "react";
import { formatCompactNumber } from "./formats.js";
import { type HoursTokensPoint, logScaleTicks } from "./usage-rows.js";
import { useWidth } from "./use-width.js";

/**
 * Wider text than this, less the 8 pixels of distance, would be cut off at the left edge.
 */
const AXIS_PX = 56;
/**
 * Holds two lines of text: the hour labels and, below them, the name of the axis.
 */
const FOOT_PX = 40;
/**
 * Keeps the word "Tokens" at the top clear of the highest tick's label.
 */
const TOP_PX = 28;
/** Leaves room for the name of a person at the right edge. */
const RIGHT_PX = 120;
/**
 * Names whose dots are at least this far apart vertically can't touch.
 */
const NAME_HEIGHT_PX = 14;
/**
 * An estimated average, because the text isn't measured. A name of 17 letters needs 8 + 110.5
 * pixels and so fits into the right margin.
 */
const LETTER_PX = 6.5;

interface HoursTokensChartProps {
  data: readonly HoursTokensPoint[];
  height?: number;
}

/**
 * Compares each person's hours with their tokens. On both scales, each grid line stands for ten times as much as the
 * one before.
 */
export function HoursTokensChart({ data, height = 340 }: HoursTokensChartProps) {
  const [width, measure] = useWidth();
  // Holds the row itself instead of an index. It is compared by identity, so the box disappears if
  // new data brings new objects.
  const [hovered, setHovered] = useState<HoursTokensPoint | null>(null);
  if (data.length === 0) {
    return (
      <div style={{ height }} className="flex items-center justify-center text-muted">
        No measured hours in this range.
      </div>
    );
  }
  // Hours from 2 to 30 give the ticks 1, 10 and 100.
  const ticks = {
    x: logScaleTicks(data.map(({ hours }) => hours)),
    y: logScaleTicks(data.map(({ tokens }) => tokens)),
  };
  const inner = { width: width - AXIS_PX - RIGHT_PX, height: height - TOP_PX - FOOT_PX };
  // With an inner width of 600 and ticks from 1 to 100, 10 hours are halfway, at 56 + 300 = 356.
  const xOf = (hours: number) => AXIS_PX + shareOf(hours, ticks.x) * inner.width;
  const yOf = (tokens: number) => TOP_PX + (1 - shareOf(tokens, ticks.y)) * inner.height;
  const points = data.map((person) => ({ person, x: xOf(person.hours), y: yOf(person.tokens) }));
  // Only the names are thinned out. The dots are drawn from all points.
  const named = withoutTouchingNames(points);
  const at = points.find(({ person }) => person === hovered);
  return (
    <div ref={measure} style={{ height }} className="relative">
      {width > 0 && (
        <svg aria-hidden="true" width={width} height={height} className="block text-[0.6875rem]">
          {ticks.y.map((tick) => (
            <g key={tick}>
              <line
                x1={AXIS_PX}
                x2={width - RIGHT_PX}
                y1={yOf(tick)}
                y2={yOf(tick)}
                stroke="var(--color-hairline)"
              />
              <text x={AXIS_PX - 8} y={yOf(tick)} dy="0.32em" textAnchor="end" fill="var(--text-color-faint)">
                {formatCompactNumber(tick)}
              </text>
            </g>
          ))}
          {ticks.x.map((tick) => (
            <g key={tick}>
              <line
                y1={TOP_PX}
                y2={height - FOOT_PX}
                x1={xOf(tick)}
                x2={xOf(tick)}
                stroke="var(--color-hairline)"
              />
              <text
                x={xOf(tick)}
                y={height - FOOT_PX + 16}
                textAnchor="middle"
                fill="var(--text-color-faint)"
              >
                {tick.toLocaleString()}h
              </text>
            </g>
          ))}
          <text x={AXIS_PX - 8} y={10} textAnchor="end" fill="var(--text-color-muted)">
            Tokens
          </text>
          <text
            x={AXIS_PX + inner.width / 2}
            y={height - 4}
            textAnchor="middle"
            fill="var(--text-color-muted)"
          >
            Active hours
          </text>
          {points.map(({ person, x, y }) => (
            <circle
              key={person.name + String(x)}
              cx={x}
              cy={y}
              r={person === hovered ? 7 : 5}
              fill="var(--color-accent)"
              fillOpacity="0.85"
              onPointerEnter={() => setHovered(person)}
              onPointerLeave={() => setHovered(null)}
            />
          ))}
          {named.map(({ person, x, y }) => (
            <text
              key={person.name + String(x)}
              x={x + 8}
              y={y}
              dy="0.32em"
              fill="var(--text-color-muted)"
              className="pointer-events-none"
            >
              {person.name}
            </text>
          ))}
        </svg>
      )}
      {at && (
        <p
          style={{ left: at.x, top: at.y - 12 }}
          className="digits pointer-events-none absolute -translate-x-1/2 -translate-y-full rounded-control border border-hairline-strong bg-elev px-2.5 py-1 text-label whitespace-nowrap shadow-float"
        >
          <span className="font-medium">{at.person.name}</span>{" "}
          {`${at.person.hours.toFixed(1)}h · ${formatCompactNumber(at.person.tokens)} tokens · ${formatCompactNumber(at.person.tokens / at.person.hours)}/h`}
        </p>
      )}
    </div>
  );
}

/**
 * Returns 0 at the first tick and 1 at the last one. Between 10 and 1000, the value 100 gives (2 -
 * 1) / (3 - 1) = 0.5. The ticks must differ, otherwise this divides by zero; `logScaleTicks`
 * returns at least two for data that isn't empty.
 */
function shareOf(value: number, ticks: readonly number[]): number {
  const [low, high] = [Math.log10(ticks[0] ?? 1), Math.log10(ticks.at(-1) ?? 10)];
  return (Math.log10(value) - low) / (high - low);
}

interface Placed {
  person: HoursTokensPoint;
  x: number;
  y: number;
}

/** Leaves out names that would overlap. People with similar numbers are close together in the chart. */
function withoutTouchingNames(points: readonly Placed[]): Placed[] {
  const shown: Placed[] = [];
  // The 8 must match the distance between dot and name in the SVG. "Anna" at 100 ends at 100 + 8 +
  // 26 = 134.
  const endOf = ({ person, x }: Placed) => x + 8 + person.name.length * LETTER_PX;
  // Earlier points win: a name is kept if it fits beside those already kept, so the order of the
  // data decides who is named.
  for (const point of points) {
    const isBeside = (other: Placed) => other !== point && Math.abs(other.y - point.y) < NAME_HEIGHT_PX;
    // Two spans overlap if each one starts before the other ends.
    const coversName = (other: Placed) => isBeside(other) && point.x < endOf(other) && other.x < endOf(point);
    // A name is written to the right of its dot, so only dots further right can lie under it. With
    // "Anna" ending at 134, a dot at 120 on nearly the same height hides the name.
    const coversDot = (other: Placed) => isBeside(other) && other.x > point.x && other.x < endOf(point);
    // Names are checked against kept names only, since omitted ones take no space, but dots
    // against all points.
    const touches = shown.some(coversName) || points.some(coversDot);
    if (!touches) shown.push(point);
  }
  return shown;
}
