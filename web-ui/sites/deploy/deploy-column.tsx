/*
 * Supplies a deploy column for a table of sites, and the dialog that its cells open. The hook
 * reads the deploy data for all shown sites and remembers what was opened as a site id and a run
 * id. A null run id leads to the dialog that starts a run. When a run has started, the same `open`
 * is called with its id, which switches to the run's own dialog.
 */
import { type ReactNode, useCallback, useState } from "react";
import type { Column } from "../../kit/data-table.js";
import { DeployCell } from "./deploy-cell.js";
import { RunDialog } from "./run/run-dialog.js";
import { DeployDialog } from "./start/deploy-dialog.js";
import { useSiteDeploys } from "./use-site-deploys.js";

interface ListedSite {
  id: string;
  name: string;
  status?: string | null;
  liveUrl?: string | null;
  platform?: string | null;
  repoPath?: string | null;
}

interface DeployColumn<Site> {
  column: Column<Site>;
  /** The dialog that a cell has opened. It is rendered next to the table, because the cell's row may disappear. */
  dialog: ReactNode;
}

/** Returns the column "Deploy" for a table of sites, and its dialog. */
export function useDeployColumn<Site extends ListedSite>(shown: readonly Site[]): DeployColumn<Site> {
  const { mayDeploy, access, failure, runs } = useSiteDeploys(shown);
  const [opened, setOpened] = useState<{ siteId: string; runId: string | null } | null>(null);
  // Stays the same function between renders, because `DeployCell` is memoized and a new one would
  // make each cell render again.
  const open = useCallback((siteId: string, runId: string | null) => setOpened({ siteId, runId }), []);
  const column: Column<Site> = {
    key: "deploy",
    label: "Deploy",
    className: "min-w-54",
    cell: (site) =>
      site.status !== "retired" && (
        <DeployCell
          site={site}
          mayDeploy={mayDeploy}
          checks={access[site.id]}
          failure={failure}
          run={runs.get(site.id)}
          onOpen={open}
        />
      ),
  };
  const found = shown.find(({ id }) => id === opened?.siteId);
  // Remembers the site's last known data, so the dialog stays open when the site drops out of
  // `shown`.
  const [last, keep] = useState(found);
  if (found && found !== last) keep(found);
  const site = found ?? last;
  // `last` may still be the site of an earlier dialog, so its id has to match before it is used.
  const isOpen = opened !== null && site?.id === opened.siteId;
  return {
    column,
    dialog: isOpen && (
      <DeployDialogs site={site} runId={opened.runId} onRun={open} onClose={() => setOpened(null)} />
    ),
  };
}

interface DeployDialogsProps {
  site: ListedSite;
  runId: string | null;
  onRun: (siteId: string, runId: string) => void;
  onClose: () => void;
}

/** First asks where to deploy the site, then shows the run. */
function DeployDialogs({ site, runId, onRun, onClose }: DeployDialogsProps) {
  if (runId !== null) return <RunDialog key={runId} site={site} runId={runId} onClose={onClose} />;
  return <DeployDialog site={site} onClose={onClose} onStarted={(started) => onRun(site.id, started)} />;
}
