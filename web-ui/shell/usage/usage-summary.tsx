/*
 * Shows one person's usage as tiles with totals, a list of projects, two charts and a table by
 * day. The parent owns the period: a choice in the picker goes to `onDaysChange`, and new figures
 * come back as `data` and `days`. The charts and the table share `trend`, which runs from the
 * oldest to the newest day. Only the table's page is kept here, and it starts again when the
 * person's `tokenHash` or the period changes, because both are part of the key of `DayTable`.
 */
import { useState } from "react";
import type { MemberDay, MemberUsage } from "../../../common/records/usage.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { type Column, DataTable } from "../../kit/data-table.js";
import { dayText } from "../dates.js";
import { DailyUsageChart } from "./daily-usage-chart.js";
import { DaysRangePicker } from "./days-range-picker.js";
import { formatCompactNumber, formatHours, formatUsd } from "./formats.js";
import { planSavingsNote } from "./plans.js";
import { StatTile } from "./stat-tile.js";

const DAYS_PER_PAGE = 10;

interface UsageSummaryProps {
  data: MemberUsage;
  /**
   * Must belong to `data`, since the picker shows it as the current choice.
   */
  days: number;
  onDaysChange: (days: number) => void;
}

/**
 * Only the plus is added here, because `formatUsd` writes the minus itself. 1200 gives "+$1.2K",
 * -0.5 gives "-$0.50" and zero gives "+$0.00".
 */
export const signedUsd = (value: number) => `${value >= 0 ? "+" : ""}${formatUsd(value)}`;

/** Shows what one person's agents did, cost and saved. */
export function UsageSummary({ data, days, onDaysChange }: UsageSummaryProps) {
  const { totals, laborRoi, plan, trend, tokenHash } = data;
  // A project can appear on several days, so the set keeps one of each. This also keeps the badge
  // keys unique. The sort works on the new array and leaves `trend` as it is.
  const projects = [...new Set(trend.flatMap((day) => day.projects))].sort();
  return (
    <div className="flex flex-col gap-5">
      <div className="flex justify-end">
        <DaysRangePicker value={days} onChange={onDaysChange} />
      </div>
      <div className="grid grid-cols-[repeat(auto-fill,minmax(11rem,1fr))] gap-3">
        <StatTile label="Tasks" value={formatCompactNumber(totals.taskCount)} />
        <StatTile
          label="API-equivalent"
          value={formatUsd(totals.costUsd)}
          hint="Metered API list-price cost of this usage"
        />
        <StatTile
          estimate
          label="Plan savings"
          value={signedUsd(totals.planSavingsUsd)}
          hint={planSavingsNote(plan)}
        />
        <StatTile estimate label="Labor value" value={formatUsd(laborRoi.valueUsd)} />
        <StatTile estimate label="Net ROI" value={signedUsd(laborRoi.netUsd)} />
        <StatTile
          label="Measured hours"
          value={formatHours(totals.durationMs)}
          hint="Real tracked time from sessions. Older rows have none."
        />
      </div>
      <section aria-label="Projects worked on" className="flex flex-col gap-2">
        <h3 className="font-semibold">Projects worked on</h3>
        <p className="flex flex-wrap gap-1.5 text-muted">
          {projects.length === 0 ? "None yet" : projects.map((slug) => <Badge key={slug}>{slug}</Badge>)}
        </p>
      </section>
      <div className="grid grid-cols-[repeat(auto-fit,minmax(min(100%,22rem),1fr))] gap-4">
        <ChartCard title="Tokens per day">
          <DailyUsageChart data={trend} dataKey="tokenCount" valueFormatter={formatCompactNumber} />
        </ChartCard>
        <ChartCard title="Cost per day">
          <DailyUsageChart data={trend} dataKey="costUsd" valueFormatter={formatUsd} seriesSlot={2} />
        </ChartCard>
      </div>
      <DayTable key={`${tokenHash} ${days}`} trend={trend} />
    </div>
  );
}

/**
 * The title is both the visible heading and the accessible name of the section. `min-w-0` lets the
 * card become narrower than its content in a grid.
 */
export function ChartCard({ title, children }: { title: string; children: React.ReactNode }) {
  return (
    <section
      aria-label={title}
      className="min-w-0 rounded-card border border-hairline bg-surface-1 px-4 py-3"
    >
      <h3 className="pb-2 text-label font-medium text-muted">{title}</h3>
      {children}
    </section>
  );
}

/**
 * Defined outside the components, so each render passes the same array to the table.
 */
const columns: Column<MemberDay>[] = [
  {
    key: "day",
    label: "Day",
    cell: ({ day }) => <span className="digits whitespace-nowrap">{dayText(day)}</span>,
  },
  { key: "tasks", label: "Tasks", isNumber: true, cell: ({ taskCount }) => taskCount },
  { key: "sessions", label: "Sessions", isNumber: true, cell: ({ sessionCount }) => sessionCount },
  { key: "tokens", label: "Tokens", isNumber: true, cell: ({ tokenCount }) => tokenCount.toLocaleString() },
  { key: "cost", label: "API-equivalent", isNumber: true, cell: ({ costUsd }) => formatUsd(costUsd) },
  { key: "cache", label: "Cache savings", isNumber: true, cell: (day) => formatUsd(day.cacheSavingsUsd) },
  { key: "hours", label: "Hours", isNumber: true, cell: ({ durationMs }) => formatHours(durationMs) },
  {
    key: "narrative",
    label: "Narrative",
    className: "min-w-60 text-muted wrap-anywhere",
    // Only a missing narrative gets the dash. An empty text stays empty.
    cell: ({ narrative }) => narrative ?? "–",
  },
];

function DayTable({ trend }: { trend: readonly MemberDay[] }) {
  // Holds the page that was last asked for, counted from zero. It can be too high for the current
  // rows, so everything below uses `page` instead.
  const [wanted, setPage] = useState(0);
  // There is at least one page even without rows, otherwise the last page would be -1 and the
  // slice would start at a negative index.
  const pages = Math.max(1, Math.ceil(trend.length / DAYS_PER_PAGE));
  // If page 3 was wanted and only 12 rows are left, there are 2 pages and this gives 1. The
  // buttons count from here too, so one click on "Previous" is enough to move.
  const page = Math.min(wanted, pages - 1);
  const first = page * DAYS_PER_PAGE;
  // Puts the newest day first. `toReversed` returns a copy, which matters because the charts need
  // the same array in its old order. The last page can be shorter: with 23 rows, page 2 starts at
  // 20 and holds 3, so the text says "Days 21 to 23 of 23".
  const shown = trend.toReversed().slice(first, first + DAYS_PER_PAGE);
  return (
    <div className="flex flex-col gap-2">
      <DataTable
        label="Usage by day"
        columns={columns}
        rows={shown}
        keyOf={({ day }) => day}
        empty="No usage recorded in this range."
      />
      {pages > 1 && (
        <div className="digits flex flex-wrap items-center gap-3 text-label text-muted">
          <span className="mr-auto">{`Days ${first + 1} to ${first + shown.length} of ${trend.length}`}</span>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={page === 0}
            onClick={() => setPage(page - 1)}
          >
            Previous
          </Button>
          <span>{`Page ${page + 1} of ${pages}`}</span>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={page === pages - 1}
            onClick={() => setPage(page + 1)}
          >
            Next
          </Button>
        </div>
      )}
    </div>
  );
}
