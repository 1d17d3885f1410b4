/*
 * Compares each member's active hours with their tokens, as a chart and as a sortable table. The
 * period comes from the parent and goes into the query, while the sort order is local state and is
 * applied in the browser, so sorting doesn't call the server. Chart and table draw from the same
 * members. An asterisk marks hours that include card time, and the note below the table appears
 * only if some row has that mark.
 */
import { useState } from "react";
import type { HoursTokens } from "../../../common/records/usage.js";
import { type Column, DataTable } from "../../kit/data-table.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { DaysRangePicker } from "../../shell/usage/days-range-picker.js";
import { formatCompactNumber, formatHours } from "../../shell/usage/formats.js";
import { HoursTokensChart } from "../../shell/usage/hours-tokens-chart.js";
import { planLabel } from "../../shell/usage/plans.js";
import {
  defaultUsageSortDir,
  hoursTokensPoints,
  type SortDirection,
  sortUsageRows,
  tokensPerHour,
  type UsageSortKey,
} from "../../shell/usage/usage-rows.js";
import type { PeriodProps } from "./admin-analytics.js";
import { TabHead } from "./tab-head.js";

type Member = HoursTokens["members"][number];

/**
 * Used twice, as the tooltip on the asterisk and as the footnote, so that both say the same.
 */
const CARD_TIME_NOTE =
  "Includes card time, idle time included, from sessions that reported no active time: older app versions, and agents that cannot report usage.";

/**
 * Each key must also be a UsageSortKey, because the table hands the key of a clicked column to
 * onSort and sortUsageRows then sorts by it. A column that can't be sorted doesn't fit this type.
 */
const columns: (Column<Member> & { key: UsageSortKey })[] = [
  { key: "name", label: "Name", cell: ({ name }) => name },
  { key: "plan", label: "Plan", cell: ({ plan }) => planLabel(plan) },
  { key: "hours", label: "Active hours", isNumber: true, cell: (member) => <Hours member={member} /> },
  { key: "tokens", label: "Tokens", isNumber: true, cell: ({ tokens }) => formatCompactNumber(tokens) },
  {
    key: "rate",
    label: "Tokens per hour",
    isNumber: true,
    cell: ({ tokens, durationMs }) => {
      // The rate isn't part of the member's row. It is worked out from tokens and duration, and
      // null means that there is no rate to show.
      const rate = tokensPerHour(tokens, durationMs);
      return rate === null ? "—" : `${formatCompactNumber(rate)}/h`;
    },
  },
  {
    key: "cacheTokens",
    label: "Cache tokens",
    isNumber: true,
    cell: ({ cacheTokens }) => formatCompactNumber(cacheTokens),
  },
];

/**
 * A duration of zero reads "no hours" instead of a formatted zero. The asterisk is independent of
 * that check and depends only on the member's flag.
 */
function Hours({ member: { durationMs, hoursIncludeCardTime } }: { member: Member }) {
  return (
    <>
      {durationMs ? formatHours(durationMs) : "no hours"}
      {hoursIncludeCardTime && <span title={CARD_TIME_NOTE}>*</span>}
    </>
  );
}

export function HoursTokensTab({ days, onDaysChange }: PeriodProps) {
  const query = rpc.usage.hoursTokens.useQuery({ days }, cloudRead);
  // Starts with the highest rate first. The choice lasts when the period changes, but not when the
  // tab unmounts.
  const [sort, setSort] = useState<{ key: UsageSortKey; direction: SortDirection }>({
    key: "rate",
    direction: "desc",
  });
  // A click on the current column flips its direction, and a click on another column starts with
  // that column's default. From rate descending, a click on rate gives ascending; a click on name
  // then uses the default for name. The update works from the last state, so quick clicks each
  // count.
  const onSort = (key: UsageSortKey) =>
    setSort((last) => ({
      key,
      direction: last.key === key ? (last.direction === "asc" ? "desc" : "asc") : defaultUsageSortDir(key),
    }));
  return (
    <>
      <TabHead
        title="Hours vs tokens"
        hint="Active hours (Claude working, plus up to 5 minutes between turns) against input and output tokens."
      >
        <DaysRangePicker value={days} onChange={onDaysChange} />
      </TabHead>
      <ReadState query={query} waiting="Loading hours and tokens...">
        {({ members }) => (
          <>
            <ChartCardWithNote members={members} />
            <DataTable
              label="Hours and tokens by member"
              columns={columns}
              rows={sortUsageRows(members, sort.key, sort.direction)}
              keyOf={({ tokenHash }) => tokenHash}
              empty="No usage recorded in this range."
              sort={{ ...sort, onSort }}
            />
            {members.some(({ hoursIncludeCardTime }) => hoursIncludeCardTime) && (
              <p className="text-label text-faint">* {CARD_TIME_NOTE}</p>
            )}
          </>
        )}
      </ReadState>
    </>
  );
}

/**
 * The chart gets its points from hoursTokensPoints and not the raw rows. Its scales are
 * logarithmic and have no place for zero, which is why the text sends readers to the table for
 * people without hours or tokens.
 */
function ChartCardWithNote({ members }: { members: readonly Member[] }) {
  return (
    <div className="rounded-card border border-hairline bg-surface-1 px-4 py-3">
      <HoursTokensChart data={hoursTokensPoints(members)} />
      <p className="pt-2 text-label text-faint">
        Both scales go up by ten at each line. People with no hours or no tokens appear only in the table.
      </p>
    </div>
  );
}
