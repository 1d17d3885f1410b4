/*
 * Reads the user's usage for a number of days, 30 at first, and shows a summary in which that
 * number can be changed.
 */
import { useState } from "react";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { UsageSummary } from "../../shell/usage/usage-summary.js";
import { useRetainedUsage } from "../../shell/usage/use-retained-usage.js";

/** Shows what the user's own agents have cost and saved. */
export default function MyUsagePage() {
  const [days, setDays] = useState(30);
  const query = rpc.usage.me.useQuery({ days }, cloudRead);
  // Takes the place of the query's data below. When there is something to show but the query
  // itself has no data, as while another period loads, the summary is dimmed.
  const shown = useRetainedUsage(query.data, null);
  return (
    <ReadState query={{ ...query, data: shown }} waiting="Loading usage...">
      {(data) => (
        <div className={query.data ? "" : "opacity-60"}>
          <UsageSummary data={data} days={days} onDaysChange={setDays} />
        </div>
      )}
    </ReadState>
  );
}
