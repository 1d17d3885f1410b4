/*
 * Reads the list of deployed sites and passes it to the traffic table, which takes the sites'
 * names from it.
 */
import { cloudRead, rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { TrafficTable } from "./traffic-table.js";

export function AnalyticsTab() {
  const sites = rpc.coworker.listDeployedSites.useQuery(undefined, cloudRead);
  return (
    <ReadState query={sites} waiting="Loading…">
      {(rows) => <TrafficTable sites={rows} />}
    </ReadState>
  );
}
