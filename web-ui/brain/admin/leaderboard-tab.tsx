/*
 * Ranks the members by one chosen metric, as a bar chart and a table. The metric is local state
 * and the period comes from the parent; both go into the query, so the server does the ranking and
 * this tab keeps the order it receives. The metric also selects the column label and the number
 * format, which chart and table share.
 */
import { useState } from "react";
import type { Leaderboard, LeaderboardMetric } from "../../../common/records/usage.js";
import { DataTable } from "../../kit/data-table.js";
import { Pills } from "../../kit/pills.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { DaysRangePicker } from "../../shell/usage/days-range-picker.js";
import { formatCompactNumber, formatHours, formatUsd } from "../../shell/usage/formats.js";
import { planLabel } from "../../shell/usage/plans.js";
import { RankedBarChart } from "../../shell/usage/ranked-bar-chart.js";
import type { PeriodProps } from "./admin-analytics.js";
import { TabHead } from "./tab-head.js";

/**
 * The record type demands a label for each metric, so a new metric fails to compile until it is
 * named here. The pills take their options from this record too.
 */
const metrics: Record<LeaderboardMetric, string> = {
  tasks: "Tasks",
  tokens: "Tokens",
  savings: "Cache savings (est.)",
  planSavings: "Plan savings",
  hours: "Hours",
};
/**
 * Only metrics that aren't plain counts need an entry. Tasks and tokens have none and fall back to
 * the compact number format.
 */
const formats: Partial<Record<LeaderboardMetric, (value: number) => string>> = {
  savings: formatUsd,
  planSavings: formatUsd,
  hours: formatHours,
};

export function LeaderboardTab({ days, onDaysChange }: PeriodProps) {
  const [metric, setMetric] = useState<LeaderboardMetric>("tasks");
  const query = rpc.usage.leaderboard.useQuery({ metric, days }, cloudRead);
  const format = formats[metric] ?? formatCompactNumber;
  // For hours, null means that nothing was measured and shows a dash, which keeps it apart from a
  // real zero. For the other metrics null is formatted as 0. The chart can't show that difference
  // and draws each null as 0.
  const valueText = ({ value }: Leaderboard["members"][number]) =>
    value === null && metric === "hours" ? "—" : format(value ?? 0);
  return (
    <>
      <TabHead title="Leaderboard">
        <Pills label="Ranked by" isLabelHidden options={metrics} value={metric} onChange={setMetric} />
        <DaysRangePicker value={days} onChange={onDaysChange} />
      </TabHead>
      <ReadState query={query} waiting="Loading leaderboard...">
        {({ members }) => (
          <>
            <div className="rounded-card border border-hairline bg-surface-1 px-4 py-3">
              <RankedBarChart
                data={members.map(({ name, value }) => ({ name, value: value ?? 0 }))}
                valueFormatter={format}
              />
            </div>
            <DataTable
              label="Leaderboard"
              columns={[
                {
                  key: "rank",
                  label: "Rank",
                  isNumber: true,
                  className: "w-16",
                  // The rank is just the row's position, so it is right only while the rows stay
                  // in the server's order. Members with equal values still get different ranks.
                  cell: (_, index) => index + 1,
                },
                { key: "name", label: "Name", cell: ({ name }) => name },
                { key: "plan", label: "Plan", cell: ({ plan }) => planLabel(plan) },
                { key: "value", label: metrics[metric], isNumber: true, cell: valueText },
              ]}
              rows={members}
              keyOf={({ tokenHash }) => tokenHash}
              empty="No usage recorded in this range."
            />
          </>
        )}
      </ReadState>
    </>
  );
}
