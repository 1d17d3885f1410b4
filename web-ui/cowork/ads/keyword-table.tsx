/*
 * Lists proposed keywords with their figures, match type and the reason for the verdict. Unknown
 * figures appear as a dash.
 */
import type { ProposedKeyword } from "../../../common/ads/setup-plan.js";
import { DataTable } from "../../kit/data-table.js";
import { grouped } from "./format.js";

interface KeywordTableProps {
  label: string;
  rows: readonly ProposedKeyword[];
  /** Whether to strike the keywords through, because they aren't worth buying. */
  muted?: boolean;
}

export function KeywordTable({ label, rows, muted }: KeywordTableProps) {
  // The position serves as the key, so two rows with the same keyword don't clash.
  return (
    <DataTable
      label={label}
      empty=""
      rows={rows.map((row, at) => ({ ...row, key: String(at) }))}
      keyOf={({ key }) => key}
      columns={[
        {
          key: "keyword",
          label: "Keyword",
          className: "min-w-48 wrap-anywhere",
          cell: ({ keyword }) => (muted ? <s className="text-muted">{keyword}</s> : keyword),
        },
        {
          key: "searches",
          label: "Searches",
          isNumber: true,
          // Compares with null, because 0 is a known figure and must appear as "0".
          cell: ({ monthlySearches }) => (monthlySearches === null ? "—" : grouped(monthlySearches)),
        },
        {
          key: "cpc",
          label: "Est. CPC",
          isNumber: true,
          // Keeps the cents, unlike `grouped`: 1.5 becomes "$1.50".
          cell: ({ estimatedCpc }) => (estimatedCpc === null ? "—" : `$${estimatedCpc.toFixed(2)}`),
        },
        { key: "match", label: "Match", cell: ({ matchType }) => matchType || "—" },
        {
          key: "why",
          label: "Why",
          className: "min-w-48 text-muted wrap-anywhere",
          // An empty reason falls back to the verdict, so the column still says something.
          cell: ({ reason, verdict }) => reason || verdict,
        },
      ]}
    />
  );
}
