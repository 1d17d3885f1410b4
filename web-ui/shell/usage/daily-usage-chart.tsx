/*
 * Draws one number per day as a smooth SVG line with a filled area, or shows a short text if there
 * are no rows. `DailyUsageChart` reads the chosen field of each row once and passes the same list
 * to the drawing and to a table for screen readers, because the SVG is hidden from them. `Plot` is
 * mounted once a width above zero is known, and turns days into pixels. A day without a number is
 * drawn at zero, but has an empty table cell and no hover box.
 */
import { type PointerEvent, useState } from "react";
import { numberOf } from "../../../common/json.js";
import { labelStep, type Point, smoothLine, valueTicks } from "./chart-lines.js";
import { formatDayLabel } from "./formats.js";
import { useWidth } from "./use-width.js";

/**
 * The value labels end 8 pixels left of the plot, inside this space.
 */
const AXIS_PX = 48;
const FOOT_PX = 24;
/**
 * The highest grid line lies here, and its label is centred on it, so half of the text needs space
 * above.
 */
const TOP_PX = 10;
/**
 * The last day's label is centred on its point and so reaches past the plot.
 */
const RIGHT_PX = 12;
/** The width of a day's label, including the space before the next one. */
const LABEL_PX = 72;

/**
 * Slots count from one and start again after the last colour, so slot 6 looks like slot 1.
 */
const seriesColors = [
  "var(--color-accent)",
  "var(--color-review)",
  "var(--color-running)",
  "var(--color-warn)",
  "var(--color-done)",
];

export interface DailyUsageChartProps<Key extends string> {
  /** One row per day, sorted by time. */
  data: readonly ({ day: string } & { [Field in Key]?: unknown })[];
  /**
   * Must name a field of the rows. Its values may have any type, because they go through
   * `numberOf` first.
   */
  dataKey: Key;
  valueFormatter: (value: number) => string;
  xFormatter?: (day: string) => string;
  /** Selects the colour. The same slot should have the same meaning in all charts of a screen. */
  seriesSlot?: number;
  height?: number;
}

/** Shows how one number develops over the days. */
export function DailyUsageChart<Key extends string>(props: DailyUsageChartProps<Key>) {
  const { data, dataKey, valueFormatter, xFormatter = formatDayLabel, seriesSlot = 1, height = 200 } = props;
  // The hook must run before the return for empty data, because React needs the same hooks in each
  // render.
  const [width, measure] = useWidth();
  if (data.length === 0) {
    return (
      <div style={{ height }} className="flex items-center justify-center text-muted">
        No data for this range.
      </div>
    );
  }
  const days = data.map((row) => ({ day: row.day, value: numberOf(row[dataKey]) }));
  return (
    <div ref={measure} style={{ height }} className="relative">
      {width > 0 && (
        <Plot
          days={days}
          size={{ width, height }}
          color={seriesColors[(seriesSlot - 1) % seriesColors.length] ?? ""}
          valueFormatter={valueFormatter}
          xFormatter={xFormatter}
        />
      )}
      {/* The table has a box around it, because a table can't be made smaller than its rows. */}
      <div className="sr-only">
        <table>
          <tbody>
            {days.map(({ day, value }) => (
              <tr key={day}>
                <th scope="row">{xFormatter(day)}</th>
                <td>{value === null ? "" : valueFormatter(value)}</td>
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </div>
  );
}

interface PlotProps {
  days: readonly { day: string; value: number | null }[];
  size: { width: number; height: number };
  color: string;
  valueFormatter: (value: number) => string;
  xFormatter: (day: string) => string;
}

function Plot({ days, size: { width, height }, color, valueFormatter, xFormatter }: PlotProps) {
  const [hovered, setHovered] = useState<number | null>(null);
  // Missing values count as zero here. With a largest value of 1300, the ticks are 0, 500, 1000
  // and 1500, so the line stays below the top.
  const ticks = valueTicks(days.map(({ value }) => value ?? 0));
  // This is above zero even if all days are zero, because the ticks are then 0 and 1. `yOf`
  // divides by it.
  const most = ticks.at(-1) ?? 1;
  const inner = { width: width - AXIS_PX - RIGHT_PX, height: height - TOP_PX - FOOT_PX };
  // A single day is put in the middle, because dividing by zero days of distance would give no
  // position. With a width of 600, three days are at 48, 318 and 588.
  const xOf = (index: number) =>
    AXIS_PX + (days.length > 1 ? (index / (days.length - 1)) * inner.width : inner.width / 2);
  // SVG counts y downwards, hence the subtraction. With a height of 200 and a highest tick of
  // 1000, 500 is at 93 and zero at 176. Negative values stay on the zero line.
  const yOf = (value: number) => TOP_PX + inner.height * (1 - Math.max(0, value) / most);
  const foot = yOf(0);

  // Has one point for each day, in the same order, so that one index fits both lists.
  const points: Point[] = days.map(({ value }, index) => ({ x: xOf(index), y: yOf(value ?? 0) }));
  const line = smoothLine(points);
  // With 30 days on 540 pixels, 7 labels fit, so every 5th day gets one.
  const step = labelStep(days.length, inner.width, LABEL_PX);
  // The index can be too high after the data gets shorter. Both lookups then give undefined, and
  // no marker is drawn.
  const at = hovered === null ? undefined : days[hovered];
  const point = hovered === null ? undefined : points[hovered];

  // Picks the day nearest to the pointer, not only when it touches the line. Over the axis or the
  // right margin the index would leave the list, so it is limited to the first and last day.
  const follow = (event: PointerEvent<SVGSVGElement>) => {
    const x = event.clientX - event.currentTarget.getBoundingClientRect().left - AXIS_PX;
    const index = Math.round((x / inner.width) * (days.length - 1));
    setHovered(Math.min(days.length - 1, Math.max(0, index)));
  };
  return (
    <>
      <svg
        aria-hidden="true"
        width={width}
        height={height}
        onPointerMove={follow}
        onPointerLeave={() => setHovered(null)}
        className="block text-[0.6875rem]"
      >
        {ticks.map((tick) => (
          <g key={tick}>
            <line
              x1={AXIS_PX}
              x2={width - RIGHT_PX}
              y1={yOf(tick)}
              y2={yOf(tick)}
              stroke="var(--color-hairline)"
            />
            <text x={AXIS_PX - 8} y={yOf(tick)} dy="0.32em" textAnchor="end" fill="var(--text-color-faint)">
              {valueFormatter(tick)}
            </text>
          </g>
        ))}
        {days.map(({ day }, index) =>
          index % step === 0 ? (
            <text key={day} x={xOf(index)} y={height - 6} textAnchor="middle" fill="var(--text-color-faint)">
              {xFormatter(day)}
            </text>
          ) : null,
        )}
        <path d={`${line}V${foot}H${points[0]?.x}Z`} fill={color} fillOpacity="0.1" />
        <path
          d={line}
          fill="none"
          stroke={color}
          strokeWidth="2"
          strokeLinejoin="round"
          strokeLinecap="round"
        />
        {points.length === 1 && <circle cx={points[0]?.x} cy={points[0]?.y} r="4" fill={color} />}
        {point && typeof at?.value === "number" && (
          <>
            <line x1={point.x} x2={point.x} y1={TOP_PX} y2={foot} stroke="var(--color-hairline-strong)" />
            <circle cx={point.x} cy={point.y} r="5" fill={color} stroke="var(--color-bg)" strokeWidth="2" />
          </>
        )}
      </svg>
      {point && typeof at?.value === "number" && (
        <p
          style={{ left: point.x, top: Math.max(0, point.y - 12) }}
          className="digits pointer-events-none absolute -translate-x-1/2 -translate-y-full rounded-control border border-hairline-strong bg-elev px-2.5 py-1 text-label whitespace-nowrap shadow-float"
        >
          <span className="text-muted">{xFormatter(at.day)}</span>{" "}
          <span className="font-medium">{valueFormatter(at.value)}</span>
        </p>
      )}
    </>
  );
}
