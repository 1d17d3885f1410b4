const ROW_PX = 36;
const MIN_HEIGHT_PX = 140;
const EMPTY_HEIGHT_PX = 160;

export interface RankedBarChartProps {
  data: readonly { name: string; value: number }[];
  valueFormatter: (value: number) => string;
  height?: number;
}

/** Compares one number for several things, in the given order. */
export function RankedBarChart({ data, valueFormatter, height }: RankedBarChartProps) {
  if (data.length === 0) {
    return (
      <div
        style={{ height: height ?? EMPTY_HEIGHT_PX }}
        className="flex items-center justify-center text-muted"
      >
        No data yet.
      </div>
    );
  }
  const most = Math.max(...data.map(({ value }) => value), 0);
  return (
    <ul
      style={{ height: height ?? Math.max(MIN_HEIGHT_PX, ROW_PX * data.length) }}
      className="flex flex-col justify-around"
    >
      {data.map(({ name, value }, index) => (
        <li
          // biome-ignore lint/suspicious/noArrayIndexKey: two items can have the same name, and rows have no state.
          key={`${index} ${name}`}
          title={`${name}: ${valueFormatter(value)}`}
          className="group grid grid-cols-[8rem_minmax(0,1fr)] items-center gap-3"
        >
          <span className="truncate text-right text-label text-muted">{name}</span>
          <span className="flex items-center gap-2">
            <span
              aria-hidden="true"
              // Leaves room for the value after the longest bar.
              style={{ width: `calc((100% - 4.5rem) * ${most > 0 ? Math.max(0, value) / most : 0})` }}
              className="h-5 min-w-0.5 rounded-r-[0.25rem] bg-accent transition-[filter] group-hover:brightness-110"
            />
            <span className="digits text-label">{valueFormatter(value)}</span>
          </span>
        </li>
      ))}
    </ul>
  );
}
