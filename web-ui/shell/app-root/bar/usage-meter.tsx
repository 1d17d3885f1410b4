import { useEffect, useRef, useState } from "react";
import { rpc } from "../../../kit/rpc.js";
import { LargeUsageGauge, SmallUsageGauge } from "./usage-gauge.js";
import { STALE_AFTER_MS, usageGauges } from "./usage-gauges.js";
import { useFreeWidth } from "./use-free-width.js";

const POLL_MS = 60_000;
const FIRST_POLL_MS = 5000;

/** The width of one gauge. */
const LARGE_REM = 5;
const SMALL_REM = 2.5;

/** Shows how much of the agent account's limits is used, in the space that the bar's other items leave. */
export function UsageMeter() {
  const usage = rpc.account.usage.useQuery(undefined, {
    retry: false,
    refetchInterval: ({ state }) => (state.data ? POLL_MS : FIRST_POLL_MS),
  });
  const meter = useRef<HTMLDivElement>(null);
  const free = useFreeWidth(meter);

  const now = useTimeOfAgeing(usage.data?.fetchedAt);
  const gauges = usage.data && !usage.isError ? usageGauges(usage.data, now) : [];
  const isLarge = free >= LARGE_REM * gauges.length;
  const isHidden = free < SMALL_REM * gauges.length;
  const minWidth = isHidden ? 0 : `${(isLarge ? LARGE_REM : SMALL_REM) * gauges.length}rem`;
  const Gauge = isLarge ? LargeUsageGauge : SmallUsageGauge;
  return (
    <div ref={meter} style={{ minWidth }} className="flex flex-1 items-center justify-center">
      {!isHidden && (
        <div className={isLarge ? "flex gap-3.5" : "flex gap-1.5"}>
          {gauges.map((gauge) => (
            <Gauge key={gauge.key} gauge={gauge} />
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * Returns the time with which the age of the usage data is checked. It only changes once the data is too old, so that
 * the gauges then render again.
 */
function useTimeOfAgeing(fetchedAt: string | undefined): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const left = Date.parse(fetchedAt ?? "") + STALE_AFTER_MS - Date.now();
    if (Number.isNaN(left)) return;
    const timer = setTimeout(() => setNow(Date.now()), Math.max(0, left) + 1);
    return () => clearTimeout(timer);
  }, [fetchedAt]);
  return now;
}
