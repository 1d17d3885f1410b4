export interface Point {
  x: number;
  y: number;
}

const MAX_STEPS = 4;

/** Returns round numbers from zero to at least the largest value. */
export function valueTicks(values: readonly number[]): number[] {
  const most = Math.max(...values, 0);
  if (most <= 0) return [0, 1];
  const rough = most / MAX_STEPS;
  const power = 10 ** Math.floor(Math.log10(rough));
  const round = power * ([1, 2, 2.5, 5].find((factor) => factor * power >= rough) ?? 10);
  // Whole numbers, such as commits, need whole steps. With smaller steps, two labels would show the same number.
  const step = values.every(Number.isInteger) ? Math.ceil(round) : round;
  return Array.from({ length: Math.ceil(most / step - 1e-9) + 1 }, (_, index) => index * step);
}

/** Returns n if there is only room for every nth label. */
export function labelStep(count: number, width: number, labelWidth: number): number {
  const fitting = Math.max(1, Math.floor(width / labelWidth));
  return Math.max(1, Math.ceil(count / fitting));
}

/**
 * Returns a smooth line that never goes above or below its points, because a day without work must not look negative.
 */
export function smoothLine(points: readonly Point[]): string {
  const [first, ...rest] = points;
  if (!first) return "";
  const tangents = points.map((point, index) => tangentAt(points[index - 1], point, points[index + 1]));
  let last = first;
  const parts = rest.map((point, index) => {
    const third = (point.x - last.x) / 3;
    const from = last.y + third * (tangents[index] ?? 0);
    const to = point.y - third * (tangents[index + 1] ?? 0);
    const part = `C${round(last.x + third)},${round(from)} ${round(point.x - third)},${round(to)} ${round(point.x)},${round(point.y)}`;
    last = point;
    return part;
  });
  return `M${round(first.x)},${round(first.y)}${parts.join("")}`;
}

function tangentAt(before: Point | undefined, point: Point, after: Point | undefined): number {
  const left = before && slope(before, point);
  const right = after && slope(point, after);
  // At both ends, the line is horizontal.
  if (left === undefined || right === undefined) return 0;
  if (left * right <= 0) return 0;
  const mean = (left + right) / 2;
  return Math.sign(mean) * Math.min(Math.abs(mean), 2 * Math.abs(left), 2 * Math.abs(right));
}

const slope = (a: Point, b: Point) => (b.y - a.y) / (b.x - a.x);
const round = (value: number) => Math.round(value * 10) / 10;
