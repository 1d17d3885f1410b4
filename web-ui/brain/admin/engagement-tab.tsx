/*
 * Shows how many people use the app: a chart of daily active users, a table of each member's
 * recent sessions, and the names of those who never onboarded. The chart and the table come from
 * two separate queries, each inside its own ReadState, so one can appear while the other is still
 * loading or has failed. There is no period picker here, because the windows are fixed.
 */
import type { Engagement } from "../../../common/records/usage.js";
import { type Column, DataTable } from "../../kit/data-table.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { dayText } from "../../shell/dates.js";
import { ReadState } from "../../shell/read-state.js";
import { DailyUsageChart } from "../../shell/usage/daily-usage-chart.js";
import { formatCompactNumber } from "../../shell/usage/formats.js";
import { ChartCard } from "../../shell/usage/usage-summary.js";
import { TabHead } from "./tab-head.js";

const columns: Column<Engagement["members"][number]>[] = [
  { key: "name", label: "Name", cell: ({ name }) => name },
  {
    key: "last",
    label: "Last active",
    className: "whitespace-nowrap",
    // The fallback uses `||`, not `??`, so an empty text from dayText also becomes a dash.
    cell: ({ lastActiveDay }) => dayText(lastActiveDay) || "–",
  },
  { key: "week", label: "Sessions (7d)", isNumber: true, cell: ({ sessions7d }) => sessions7d },
  { key: "month", label: "Sessions (30d)", isNumber: true, cell: ({ sessions30d }) => sessions30d },
];

export function EngagementTab() {
  // Supplies both the member table and the never onboarded names. That section is left out when
  // its list is empty, so no bare heading remains.
  const engagement = rpc.usage.engagement.useQuery(undefined, cloudRead);
  // Only `trend` is used from this answer. The 30 days must match the chart's title, which states
  // the period in plain text.
  const overview = rpc.usage.overview.useQuery({ days: 30 }, cloudRead);
  return (
    <>
      <TabHead title="Engagement" />
      <ChartCard title="Active users per day, last 30 days (adoption)">
        <ReadState query={overview} waiting="Loading trend...">
          {({ trend }) => (
            <DailyUsageChart data={trend} dataKey="activeUsers" valueFormatter={formatCompactNumber} />
          )}
        </ReadState>
      </ChartCard>
      <ReadState query={engagement} waiting="Loading engagement...">
        {({ members, neverOnboarded }) => (
          <>
            <DataTable
              label="Engagement by member"
              columns={columns}
              rows={members}
              keyOf={({ tokenHash }) => tokenHash}
              empty="No active members yet."
            />
            {neverOnboarded.length > 0 && (
              <section aria-label="Never onboarded" className="flex flex-col gap-1">
                <h3 className="font-semibold">Never onboarded</h3>
                <p className="text-muted">{neverOnboarded.map(({ name }) => name).join(", ")}</p>
              </section>
            )}
          </>
        )}
      </ReadState>
    </>
  );
}
