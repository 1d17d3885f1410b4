/*
 * Draws one usage limit as a meter, either as a small bar or as a ring with a short label. Both
 * variants take their accessible attributes and colour from `meterProps`, so they differ only in
 * how they draw the percentage.
 */
import { classNames } from "../../../kit/class-names.js";
import { toneTextClasses } from "../../../kit/tone.js";
import type { UsageGauge } from "./usage-gauges.js";

const RING_RADIUS = 11;
const RING_CIRCUMFERENCE = 2 * Math.PI * RING_RADIUS;

/**
 * Half of the stroke lies outside the radius on each side, so the ring's box is 2 * 11 + 3 = 25
 * units wide.
 */
const RING_WIDTH = 3;
const RING_SIZE = 2 * RING_RADIUS + RING_WIDTH;

/**
 * `colorClass` isn't a DOM attribute, so callers must take it out before spreading the rest. A
 * null tone, meaning an outdated figure, becomes neutral.
 */
function meterProps({ title, utilization, tone }: UsageGauge) {
  return {
    role: "meter",
    title,
    "aria-label": title,
    "aria-valuenow": Math.round(utilization),
    "aria-valuemin": 0,
    "aria-valuemax": 100,
    colorClass: toneTextClasses[tone ?? "neutral"],
  };
}

export function SmallUsageGauge({ gauge }: { gauge: UsageGauge }) {
  const { colorClass, ...meter } = meterProps(gauge);
  return (
    <span {...meter} className={classNames("shrink-0 py-2", colorClass)}>
      <span className="block h-1.5 w-7 overflow-hidden rounded-pill bg-current/18">
        <span className="block h-full bg-current" style={{ width: `${gauge.utilization}%` }} />
      </span>
    </span>
  );
}

export function LargeUsageGauge({ gauge }: { gauge: UsageGauge }) {
  const { colorClass, ...meter } = meterProps(gauge);
  const ring = {
    cx: RING_SIZE / 2,
    cy: RING_SIZE / 2,
    r: RING_RADIUS,
    fill: "none",
    strokeWidth: RING_WIDTH,
  };
  // The second circle is a single dash as long as the ring, shifted back by the unused part: at
  // 25%, the offset is 75% of the circumference and a quarter stays visible. The rotation makes it
  // start at the top.
  return (
    <span {...meter} className="flex min-w-0 items-center gap-1.5">
      <svg
        aria-hidden="true"
        viewBox={`0 0 ${RING_SIZE} ${RING_SIZE}`}
        stroke="currentColor"
        className={classNames("size-5 shrink-0 -rotate-90", colorClass)}
      >
        <circle {...ring} strokeOpacity="0.18" />
        <circle
          {...ring}
          strokeDasharray={RING_CIRCUMFERENCE}
          strokeDashoffset={RING_CIRCUMFERENCE * (1 - gauge.utilization / 100)}
        />
      </svg>
      <span className={classNames("max-w-10 truncate text-label", gauge.active ? "text-ink" : "text-muted")}>
        {gauge.short}
      </span>
    </span>
  );
}
