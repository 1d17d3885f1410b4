/*
 * Shows a site's runs as a table, one row for each run. The column definitions turn a run into
 * cell content, and the result cell adds a link to the live site where the run has one. Nothing
 * here keeps state, so the table changes only with the runs passed in.
 */
import type { DeployRun } from "../../../../common/deploy/records.js";
import { type Column, DataTable } from "../../../kit/data-table.js";
import { ExternalLink } from "../../../kit/external-link.js";
import { liveUrlOfRun } from "../rules/run-rules.js";
import { localTime, RUN_STATUS_LABELS } from "../rules/run-texts.js";

/**
 * Defined outside the component, so every render passes the same array to the table.
 */
const columns: readonly Column<DeployRun>[] = [
  { key: "who", label: "Who", cell: ({ startedByName }) => startedByName },
  {
    key: "when",
    label: "When",
    className: "whitespace-nowrap",
    cell: ({ startedAt }) => localTime(startedAt),
  },
  { key: "target", label: "Target", cell: ({ targetLabel }) => targetLabel },
  { key: "environment", label: "Environment", cell: ({ environment }) => environment },
  {
    key: "source",
    label: "Source",
    className: "min-w-30 font-mono text-label wrap-anywhere",
    cell: ({ sourceRef }) => sourceRef,
  },
  {
    key: "result",
    label: "Result",
    className: "min-w-24 wrap-anywhere",
    cell: (run) => <Result run={run} />,
  },
];

/** Lists a site's runs in the order in which the team cloud returns them. */
export function RunHistory({ runs }: { runs: readonly DeployRun[] }) {
  // Handled here, so the table below always gets at least one row.
  if (runs.length === 0) return <p className="text-muted">No earlier runs.</p>;
  return <DataTable label="History" columns={columns} rows={runs} keyOf={({ id }) => id} empty="" />;
}

function Result({ run }: { run: DeployRun }) {
  // Without a live URL, the cell shows only the status label, and the separator is left out too.
  const url = liveUrlOfRun(run);
  return (
    <>
      {RUN_STATUS_LABELS[run.status]}
      {url && (
        <>
          {" · "}
          <ExternalLink href={url} className="sentence-link">
            {url}
          </ExternalLink>
        </>
      )}
    </>
  );
}
