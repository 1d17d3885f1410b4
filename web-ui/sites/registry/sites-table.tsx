/*
 * Draws the table of sites, with cells to edit each site and buttons to deploy or update it. The
 * filter hook decides which rows are shown, and the same rows go to the deploy column and to the
 * table. Control also flows back: focus in a row makes the hook hold that row, and reaching the
 * end of the table makes it draw more.
 */
import { memo } from "react";
import { Button } from "../../kit/button.js";
import { type Column, DataTable } from "../../kit/data-table.js";
import { openSiteUpdate } from "../../shell/window-events.js";
import { useDeployColumn } from "../deploy/deploy-column.js";
import { LiveUrlCell } from "./live-url-cell.js";
import { isWordpress, type Site, type SiteFilter } from "./site-rules.js";
import { SourceCell } from "./source-cell.js";
import { StatusCell } from "./status-cell.js";
import { useFilteredSites } from "./use-filtered-sites.js";

/** The cells are memoized, because there may be hundreds. Each renders again only if its site has changed. */
const NameCell = memo(({ site: { name, clientSlug } }: { site: Site }) => (
  // Aligns the name with the controls next to it.
  <div className="pt-1.75">
    <span className="block font-medium wrap-anywhere">{name}</span>
    {clientSlug && <span className="block text-label text-muted wrap-anywhere">{clientSlug}</span>}
  </div>
));
/**
 * These wrappers must be made once, outside of any component. If they were made during a render,
 * React would see a new component type each time and mount the cells again, which loses their
 * state, such as a status that is being saved.
 */
const Status = memo(StatusCell);
const LiveUrl = memo(LiveUrlCell);
const Source = memo(SourceCell);
/**
 * Only deployed sites that aren't WordPress installs get the button; for others the cell holds
 * just the deploy controls.
 */
const Update = memo(({ site }: { site: Site }) => {
  if (site.status !== "deployed" || isWordpress(site)) return null;
  return (
    <Button
      type="button"
      size="sm"
      aria-label={`Update ${site.name}`}
      className="my-0.75"
      onClick={() => openSiteUpdate(site.id)}
    >
      Update
    </Button>
  );
});

const nameColumn: Column<Site> = {
  key: "site",
  label: "Site",
  className: "min-w-44",
  cell: (site) => <NameCell site={site} />,
};
const columns: readonly Column<Site>[] = [
  { key: "status", label: "Status", className: "min-w-37", cell: (site) => <Status site={site} /> },
  { key: "liveUrl", label: "Live URL", className: "min-w-60", cell: (site) => <LiveUrl site={site} /> },
  { key: "source", label: "Source", className: "min-w-56", cell: (site) => <Source site={site} /> },
];

interface SitesTableProps {
  sites: readonly Site[];
  filter: SiteFilter;
}

/**
 * While the user types, the tab renders with the earlier deferred filter first. The memo skips the
 * table then, provided that the list and the filter are the same objects as before.
 */
export const SitesTable = memo(function SitesTable({ sites, filter }: SitesTableProps) {
  const { shown, drawMore, hold } = useFilteredSites(sites, filter);
  const deploy = useDeployColumn(shown);
  /** This column is next to the name, because the last columns aren't visible in a small window. */
  const actions: Column<Site> = {
    ...deploy.column,
    className: "min-w-72",
    // Wraps the cell of the deploy column instead of replacing it, so both arguments must be
    // passed on.
    cell: (site, index) => (
      <div className="flex flex-wrap items-start gap-x-3">
        {deploy.column.cell(site, index)}
        <Update site={site} />
      </div>
    ),
  };
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only notes where the focus is. */}
      <div
        onFocus={({ target }) => {
          // React's focus events bubble, so one handler serves all rows. The index counts within
          // the table section and is used as an index into the shown sites, so the table must draw
          // one row per site, in the same order.
          const row = target.closest("tr");
          const site = row && shown[row.sectionRowIndex];
          if (site) hold(site.id);
        }}
      >
        <DataTable
          label="Sites"
          columns={[nameColumn, actions, ...columns]}
          rows={shown}
          keyOf={({ id }) => id}
          empty="No sites match."
          onEndInSight={drawMore}
        />
      </div>
      {deploy.dialog}
    </>
  );
});
