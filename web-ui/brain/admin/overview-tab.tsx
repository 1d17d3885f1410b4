/*
 * Sums up the team's usage for a period in tiles, six daily charts and a table by day. One
 * overview query supplies the totals, the labor figures and the daily trend, and the charts and
 * the table read the same trend, so they agree. Billed spend comes from a second query that takes
 * no period, so the picker doesn't change those tiles. The overview's ReadState guards the whole
 * page, while the state of the spend query only affects its own tiles.
 */
import type { ReactNode } from "react";
import type { UsageDay } from "../../../common/records/usage.js";
import { classNames } from "../../kit/class-names.js";
import { type Column, DataTable } from "../../kit/data-table.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { dayText } from "../../shell/dates.js";
import { ReadState } from "../../shell/read-state.js";
import { DailyUsageChart } from "../../shell/usage/daily-usage-chart.js";
import { DaysRangePicker } from "../../shell/usage/days-range-picker.js";
import { formatCompactNumber, formatHours, formatUsd } from "../../shell/usage/formats.js";
import { StatTile } from "../../shell/usage/stat-tile.js";
import { ChartCard, signedUsd } from "../../shell/usage/usage-summary.js";
import type { PeriodProps } from "./admin-analytics.js";
import { isSpendRow, spendTile } from "./spend-tile.js";
import { TabHead } from "./tab-head.js";

/**
 * Fixes which billed tiles exist and in which order. A provider listed here gets a tile even if it
 * has no spend row, and rows from providers that aren't listed are not shown.
 */
const SPEND_PROVIDERS = ["cloudflare", "anthropic"];

/**
 * Each entry becomes one chart over the same trend. `as const` keeps each dataKey as a literal, so
 * the chart can check it against its allowed keys; as plain strings they would lose that check.
 * The order matters too, because the position picks the series slot: the first chart gets slot 1,
 * the sixth gets slot 6.
 */
const charts = [
  { title: "Tasks per day", dataKey: "taskCount", format: formatCompactNumber },
  { title: "Tokens per day", dataKey: "tokenCount", format: formatCompactNumber },
  { title: "API-equivalent cost per day", dataKey: "costUsd", format: formatUsd },
  { title: "Cache savings per day", dataKey: "cacheSavingsUsd", format: formatUsd },
  { title: "Plan savings per day", dataKey: "planSavingsUsd", format: formatUsd },
  { title: "Measured hours per day", dataKey: "durationMs", format: formatHours },
] as const;

/**
 * Counts are written out in full here, while the tiles above shorten them, so this table is the
 * place to read exact numbers.
 */
const columns: Column<UsageDay>[] = [
  {
    key: "day",
    label: "Day",
    // The day is formatted only for display. The raw `day` is the row key, so the trend must hold
    // each day just once.
    cell: ({ day }) => <span className="digits whitespace-nowrap">{dayText(day)}</span>,
  },
  { key: "tasks", label: "Tasks", isNumber: true, cell: ({ taskCount }) => taskCount.toLocaleString() },
  { key: "tokens", label: "Tokens", isNumber: true, cell: ({ tokenCount }) => tokenCount.toLocaleString() },
  { key: "cost", label: "API-equivalent", isNumber: true, cell: ({ costUsd }) => formatUsd(costUsd) },
  { key: "cache", label: "Cache savings", isNumber: true, cell: (day) => formatUsd(day.cacheSavingsUsd) },
  { key: "plan", label: "Plan savings", isNumber: true, cell: (day) => signedUsd(day.planSavingsUsd) },
  { key: "users", label: "Active users", isNumber: true, cell: ({ activeUsers }) => activeUsers },
];

export function OverviewTab({ days, onDaysChange }: PeriodProps) {
  // The period is part of the input, so a new choice in the picker asks for new totals, labor
  // figures and trend together.
  const query = rpc.usage.overview.useQuery({ days }, cloudRead);
  // Kept outside the ReadState below on purpose of order: its status is handed to spendTile, so a
  // slow or failed spend read leaves the rest of the overview visible.
  const spend = rpc.insights.spend.useQuery(undefined, cloudRead);
  // Before the data arrives this is an empty list, so the lookups below find nothing instead of
  // failing. Rows that isSpendRow rejects are dropped before any tile sees them.
  const rows = (spend.data?.rows ?? []).filter(isSpendRow);
  return (
    <>
      <TabHead title="Team overview">
        <DaysRangePicker value={days} onChange={onDaysChange} />
      </TabHead>
      <ReadState query={query} waiting="Loading overview...">
        {({ totals, laborRoi, trend }) => (
          <>
            <div className="@container">
              <div className="grid grid-cols-2 gap-x-3 gap-y-5 @3xl:grid-cols-4">
                <Tiles title="Work">
                  <StatTile label="Tasks" value={formatCompactNumber(totals.taskCount)} />
                  <StatTile
                    label="Tokens"
                    value={formatCompactNumber(totals.tokenCount)}
                    hint={`Input and output. Plus ${formatCompactNumber(totals.cacheTokenCount)} cache tokens, which are most of the cost.`}
                  />
                  <StatTile label="Active users" value={formatCompactNumber(totals.activeUsers)} />
                  <StatTile
                    label="Measured hours"
                    value={formatHours(totals.durationMs)}
                    hint="Real tracked time from sessions — old rows have none"
                  />
                </Tiles>
                <Tiles title="Cost">
                  <StatTile
                    label="API-equivalent"
                    value={formatUsd(totals.costUsd)}
                    hint="Metered API list-price cost, cache tokens included"
                  />
                  <StatTile
                    estimate
                    label="Cache savings"
                    value={formatUsd(totals.cacheSavingsUsd)}
                    hint="Modelled: what these cache reads would have cost at full input price, had they been paid for at all"
                  />
                  <StatTile
                    estimate
                    label="Plan cost"
                    value={formatUsd(totals.planCostUsd)}
                    hint="Flat subscription cost for active seats over this range (Settings tab)"
                  />
                  <StatTile
                    estimate
                    label="Plan savings"
                    value={signedUsd(totals.planSavingsUsd)}
                    hint="API-equivalent cost minus your plan cost"
                  />
                </Tiles>
                <Tiles title="Return" isHalf>
                  <StatTile
                    estimate
                    label="Labor value"
                    value={formatUsd(laborRoi.valueUsd)}
                    hint={`${formatCompactNumber(laborRoi.hours)} hrs at the configured rate (Settings tab)`}
                  />
                  <StatTile
                    estimate
                    label="Net ROI"
                    value={signedUsd(laborRoi.netUsd)}
                    hint="Labor value minus AI cost, both estimates"
                  />
                </Tiles>
                <Tiles title="Billed" isHalf>
                  {SPEND_PROVIDERS.map((provider) => {
                    // Takes the first row of the provider, so if there were several, the server's
                    // order would decide. The result is undefined if there is none.
                    const row = rows.find((entry) => entry.provider === provider);
                    // Because the row may be undefined, the provider and the query's status are
                    // passed along as well, which lets the tile be labelled without a row. The
                    // current time is read on each render, so `stale` is judged again whenever the
                    // tab draws, but not by a timer in between. A stale value is drawn in the same
                    // way as an estimate.
                    const { label, value, stale, hint } = spendTile(row, Date.now(), provider, spend.status);
                    return (
                      <StatTile key={provider} label={label} value={value} hint={hint} estimate={stale} />
                    );
                  })}
                </Tiles>
              </div>
            </div>
            <div className="grid grid-cols-[repeat(auto-fit,minmax(min(100%,22rem),1fr))] gap-4">
              {charts.map(({ title, dataKey, format }, index) => (
                <ChartCard key={title} title={title}>
                  <DailyUsageChart
                    data={trend}
                    dataKey={dataKey}
                    valueFormatter={format}
                    seriesSlot={index + 1}
                  />
                </ChartCard>
              ))}
            </div>
            <DataTable
              label="Usage by day"
              columns={columns}
              rows={trend}
              keyOf={({ day }) => day}
              empty="No usage recorded in this range."
            />
          </>
        )}
      </ReadState>
    </>
  );
}

/**
 * Describes one titled group within the overview's grid of tiles.
 */
interface TilesProps {
  /**
   * Serves both as the visible heading and as the section's accessible name.
   */
  title: string;
  /** Whether this group of tiles fills only half of the row, because another group is next to it. */
  isHalf?: boolean;
  /**
   * The tiles themselves. They should be direct grid items, since they are laid out on the columns
   * of the outer grid.
   */
  children: ReactNode;
}

/**
 * Draws a heading with its tiles below. The outer grid has two columns, and four once its
 * container is wide enough. Each group spans two, which is the full width in the narrow layout; in
 * the wide one a full group spans all four, while two half groups such as Return and Billed share
 * a row. The subgrid makes tiles of different groups line up, and it works only while the group is
 * a direct child of that grid.
 */
function Tiles({ title, isHalf = false, children }: TilesProps) {
  return (
    <section
      aria-label={title}
      className={classNames(
        "col-span-2 grid grid-cols-subgrid grid-rows-[auto_1fr] gap-y-2",
        !isHalf && "@3xl:col-span-4",
      )}
    >
      <h4 className="col-span-full text-label font-semibold text-muted uppercase">{title}</h4>
      {children}
    </section>
  );
}
