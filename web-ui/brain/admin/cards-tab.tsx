/*
 * Lists the measured time for each card, filtered by period, member and project slug. The period
 * belongs to the parent and comes in as props, while the member and the project are local state
 * and are lost when the tab unmounts. All three go into one card time query. The names in the
 * member list come from the engagement query, so the list doesn't shrink when a filter is set.
 */
import { useState } from "react";
import type { CardTime } from "../../../common/records/usage.js";
import { type Column, DataTable } from "../../kit/data-table.js";
import { Input } from "../../kit/input.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { formatDateOrNever } from "../../shell/card-texts.js";
import { ReadState } from "../../shell/read-state.js";
import { DaysRangePicker } from "../../shell/usage/days-range-picker.js";
import { formatHours } from "../../shell/usage/formats.js";
import { useSettled } from "../../shell/use-settled.js";
import type { PeriodProps } from "./admin-analytics.js";
import { TabHead } from "./tab-head.js";

const columns: Column<CardTime["cards"][number]>[] = [
  {
    key: "title",
    label: "Title",
    className: "wrap-anywhere",
    // A card with an empty or missing title is shown by its task id, so that the row can still be
    // identified.
    cell: ({ title, taskId }) => title || <span className="font-mono text-label">{taskId}</span>,
  },
  { key: "project", label: "Project", cell: ({ projectSlug }) => projectSlug ?? "–" },
  { key: "hours", label: "Hours", isNumber: true, cell: ({ durationMs }) => formatHours(durationMs) },
  { key: "users", label: "Users", isNumber: true, cell: ({ users }) => users },
  {
    key: "last",
    label: "Last activity",
    className: "whitespace-nowrap",
    // The formatter also covers cards without any activity time.
    cell: ({ lastActivity }) => formatDateOrNever(lastActivity),
  },
];

export function CardsTab({ days, onDaysChange }: PeriodProps) {
  // Holds the member's token hash, not the name, because the query filters by hash and two members
  // can share a name. The empty string stands for all users.
  const [member, setMember] = useState("");
  const [project, setProject] = useState("");
  // The input shows `project` directly, while the query uses the value from useSettled. Trimming
  // comes before the fallback, so text of spaces only becomes undefined and sets no filter, and "
  // web " searches for "web".
  const projectSlug = useSettled(project).trim() || undefined;
  // Until this query has data, or if it fails, the select offers only "All users" and the card
  // table still works.
  const members = rpc.usage.engagement.useQuery(undefined, cloudRead).data?.members ?? [];
  const query = rpc.usage.cardTime.useQuery({ days, projectSlug, tokenHash: member || undefined }, cloudRead);
  return (
    <>
      <TabHead title="Cards">
        <div className="w-48">
          <Select aria-label="Member" value={member} onChange={({ target }) => setMember(target.value)}>
            <option value="">All users</option>
            {optionsOf(members.map(({ tokenHash, name }) => ({ value: tokenHash, label: name })))}
          </Select>
        </div>
        <Input
          aria-label="Project slug"
          placeholder="Project slug"
          className="w-44!"
          value={project}
          onChange={(event) => setProject(event.target.value)}
        />
        <DaysRangePicker value={days} onChange={onDaysChange} />
      </TabHead>
      <ReadState query={query} waiting="Loading cards...">
        {({ cards }) => (
          <DataTable
            label="Measured time by card"
            columns={columns}
            rows={cards}
            keyOf={({ taskId, projectSlug: slug }) => `${slug} ${taskId}`}
            empty={
              member || projectSlug
                ? "No cards match."
                : "No measured card time yet — time appears as sessions end."
            }
          />
        )}
      </ReadState>
    </>
  );
}
