/*
 * Shows the usage of one team member, chosen from a list. The engagement query supplies the
 * members, the choice gives a token hash, and that hash with the number of days drives the second
 * query. The outer read state covers the team list and the inner one the usage, so the two load
 * and fail separately.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { ReadState } from "../../shell/read-state.js";
import { UsageSummary } from "../../shell/usage/usage-summary.js";
import { useRetainedUsage } from "../../shell/usage/use-retained-usage.js";
import type { PeriodProps } from "./admin-analytics.js";
import { TabHead } from "./tab-head.js";

export function UserTab({ days, onDaysChange }: PeriodProps) {
  const engagement = rpc.usage.engagement.useQuery(undefined, cloudRead);
  const members = engagement.data?.members ?? [];
  const [picked, pick] = useState<string | null>(null);
  // Derived on every render instead of stored, so the first member is selected as soon as the list
  // arrives. Stays null while there are no members.
  const tokenHash = picked ?? members[0]?.tokenHash ?? null;
  // Without a token hash there is nobody to ask about, so skipToken holds the request back.
  const usage = rpc.usage.user.useQuery(tokenHash ? { tokenHash, days } : skipToken, cloudRead);
  // May still hold figures while `usage.data` is empty, in which case they are shown dimmed below.
  const shown = useRetainedUsage(usage.data, tokenHash);
  return (
    <>
      <TabHead title="Per-user drill-down">
        <SearchableSelect
          aria-label="Member"
          className="w-64!"
          value={tokenHash}
          options={members.map((member) => ({ value: member.tokenHash, label: member.name }))}
          placeholder="Choose a member"
          emptyLabel="No matches"
          clearable={false}
          disabled={members.length === 0}
          onChange={pick}
        />
      </TabHead>
      <ReadState query={engagement} waiting="Loading team...">
        {() =>
          tokenHash === null ? (
            <p className="text-muted">No team members with usage data yet.</p>
          ) : (
            <ReadState query={{ ...usage, data: shown }} waiting="Loading usage...">
              {(data) => (
                <div className={usage.data ? "" : "opacity-60"}>
                  <UsageSummary data={data} days={days} onDaysChange={onDaysChange} />
                </div>
              )}
            </ReadState>
          )
        }
      </ReadState>
    </>
  );
}
