/*
 * Fetches the traffic report and shows one row for each host, with visits and page views over 7
 * and 30 days. `TrafficTable` handles loading and failure, then gives the report to `Traffic`,
 * which does no fetching and can be rendered with plain data. `Traffic` joins hosts to sites by
 * the site's id.
 */
import type { TrafficReport } from "../../../common/deploy/records.js";
import { type Column, DataTable } from "../../kit/data-table.js";
import { cloudRead, rpc } from "../../kit/rpc.js";

type Host = TrafficReport["hosts"][number];

/**
 * The cells call `grouped`, which is declared below. This works because they run at rendering,
 * when the module has been loaded.
 */
const numbers: readonly Column<Host>[] = [
  { key: "visits7", label: "Visits, 7 days", isNumber: true, cell: ({ last7 }) => grouped(last7.visits) },
  {
    key: "views7",
    label: "Page views, 7 days",
    isNumber: true,
    cell: ({ last7 }) => grouped(last7.pageViews),
  },
  { key: "visits30", label: "Visits, 30 days", isNumber: true, cell: ({ last30 }) => grouped(last30.visits) },
  {
    key: "views30",
    label: "Page views, 30 days",
    isNumber: true,
    cell: ({ last30 }) => grouped(last30.pageViews),
  },
];

/**
 * Groups the digits as the user's locale does: 12345 becomes "12,345" in US English.
 */
const grouped = (count: number) => count.toLocaleString();

interface TrafficTableProps {
  sites: readonly { id: string; name: string }[];
}

/** Shows how many visits the hosted sites have. */
export function TrafficTable({ sites }: TrafficTableProps) {
  const { data, isError } = rpc.deploy.traffic.useQuery(undefined, cloudRead);
  // Checked before `data`, so a failure shows the alert even if an earlier report is still held.
  if (isError) {
    return (
      <p role="alert" className="text-blocked">
        Cloudflare analytics did not answer. Try again later.
      </p>
    );
  }
  if (!data) return <p className="text-muted">Loading…</p>;
  return <Traffic sites={sites} hosts={data.hosts} />;
}

export function Traffic({ sites, hosts }: TrafficTableProps & TrafficReport) {
  const names = new Map(sites.map(({ id, name }) => [id, name]));
  // True if there are no hosts, or if at least one site has none. For the sites 1 and 2 and a
  // single host of site 1, site 2 makes it true. The check for no hosts is needed when `sites` is
  // empty too, because `some` returns false for an empty list.
  const isMissing = hosts.length === 0 || sites.some(({ id }) => !hosts.some(({ siteId }) => siteId === id));
  const site: Column<Host> = {
    key: "site",
    label: "Site",
    className: "min-w-44 wrap-anywhere",
    cell: ({ siteId, hostname }) => <SiteName name={names.get(siteId)} hostname={hostname} />,
  };
  return (
    <div className="flex flex-col gap-3">
      {hosts.length > 0 && (
        <>
          <DataTable
            label="Traffic"
            columns={[site, ...numbers]}
            rows={hosts}
            keyOf={({ siteId, hostname }) => `${siteId} ${hostname}`}
            empty=""
          />
          <p className="text-muted">Cloudflare samples this data, so the counts are estimates.</p>
        </>
      )}
      {isMissing && <p className="text-muted">No data for sites that Kelvaro does not host.</p>}
    </div>
  );
}

function SiteName({ name, hostname }: { name: string | undefined; hostname: string }) {
  // A host can belong to a site that is not in the list. Its row then shows the hostname alone.
  if (!name) return hostname;
  return (
    <>
      <span className="block font-medium">{name}</span>
      <span className="block text-label text-muted">{hostname}</span>
    </>
  );
}
