/*
 * Shows which keywords are worth earning a ranking for, with the yearly value of their traffic.
 * The heading figure covers the whole list, while the table stops at a fixed number of rows.
 */
import type { SeoPriority } from "../../../common/ads/setup-plan.js";
import { DataTable } from "../../kit/data-table.js";
import { Section } from "../section.js";
import { grouped } from "./format.js";

/**
 * With 40 priorities, the table has 25 rows and a note below it says "25 most valuable of 40".
 * With 25 or fewer, there is no note.
 */
const SHOWN_ROWS = 25;

/**
 * Expects the priorities in descending order of value, because it takes the first rows as they
 * come and calls them the most valuable.
 */
export function SeoPriorityTable({ priorities }: { priorities: readonly SeoPriority[] }) {
  if (priorities.length === 0) return null;
  // Sums the exact amounts of all priorities, including those not shown, and is rounded on
  // display. Two rows of 10.4 each appear as $10, but their total as $21.
  const total = priorities.reduce((sum, { annualPaidEquivalent }) => sum + annualPaidEquivalent, 0);
  return (
    <Section title="Worth ranking for">
      <p className="max-w-[80ch] text-muted">
        Ads cannot improve a ranking — spend is not a ranking factor. What they can do is say which terms are
        worth the quarter of content it takes to earn one. Valued at what the traffic would otherwise cost to
        buy, every year, at a conservative top-three click share.
      </p>
      <p>
        <span className="text-title">~${grouped(total)}/yr</span> across {priorities.length} keywords.
      </p>
      <DataTable
        label="Worth ranking for"
        empty=""
        rows={priorities.slice(0, SHOWN_ROWS).map((row, at) => ({ ...row, key: String(at) }))}
        keyOf={({ key }) => key}
        columns={[
          {
            key: "keyword",
            label: "Keyword",
            className: "min-w-48 wrap-anywhere",
            cell: ({ keyword }) => keyword,
          },
          {
            key: "worth",
            label: "Worth /yr",
            isNumber: true,
            cell: ({ annualPaidEquivalent }) => `$${grouped(annualPaidEquivalent)}`,
          },
          {
            key: "clicks",
            label: "Clicks/mo",
            isNumber: true,
            cell: ({ clicksIfRanked }) => grouped(clicksIfRanked),
          },
          { key: "effort", label: "Effort", className: "whitespace-nowrap", cell: ({ effort }) => effort },
          {
            key: "rank",
            label: "Rank",
            isNumber: true,
            // A keyword without a position gets a dash.
            cell: ({ currentPosition }) => currentPosition ?? "—",
          },
          {
            key: "why",
            label: "Why",
            className: "min-w-64 text-muted wrap-anywhere",
            cell: ({ reason }) => reason,
          },
        ]}
      />
      {priorities.length > SHOWN_ROWS && (
        <p className="text-faint">
          Showing the {SHOWN_ROWS} most valuable of {priorities.length}.
        </p>
      )}
    </Section>
  );
}
