/*
 * Shows the audit log as a table, narrowed by period, kind and member. The three choices are local
 * state and go straight into the query, so changing one asks the server again instead of filtering
 * the rows on screen. A second query with the same period and kind but no member supplies the
 * names for the member list. Labels, detail lines and the warning tone come from audit-texts, and
 * ReadState decides when the table can be drawn.
 */
import { useState } from "react";
import { AUDIT_KINDS, type AuditKind, type AuditLog } from "../../../common/records/usage.js";
import { Badge } from "../../kit/badge.js";
import { counted } from "../../kit/counted.js";
import { type Column, DataTable } from "../../kit/data-table.js";
import { Spinner } from "../../kit/loading.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { optionsOf, Select } from "../../kit/select.js";
import { dayTimeText } from "../../shell/dates.js";
import { ReadState } from "../../shell/read-state.js";
import { auditDetailText, auditKindLabels, isAuditWarning } from "./audit-texts.js";

/**
 * Select values are strings, so 7 becomes { value: "7", label: "Last 7 days" }, and the change
 * handler turns the value back into a number.
 */
const PERIODS = [7, 30, 90, 180].map((days) => ({ value: String(days), label: `Last ${days} days` }));
/** The team cloud returns only the newest events, at most this many. */
const MAX_EVENTS = 500;

const columns: Column<AuditLog["events"][number]>[] = [
  {
    key: "when",
    label: "When",
    className: "digits whitespace-nowrap",
    // Only the text is formatted here; the rows keep the order in which the server sent them.
    cell: ({ occurredAt }) => dayTimeText(occurredAt),
  },
  { key: "member", label: "Member", cell: ({ member }) => member },
  {
    key: "kind",
    label: "Kind",
    // The tone depends on the detail as well as the kind, so a failed push is marked although
    // other pushes stay neutral. A kind without a label shows its raw name.
    cell: ({ kind, detail }) => (
      <Badge tone={isAuditWarning(kind, detail) ? "warn" : "neutral"}>{auditKindLabels[kind] ?? kind}</Badge>
    ),
  },
  { key: "project", label: "Project", cell: ({ project }) => project },
  {
    key: "what",
    label: "What",
    className: "w-1/2 max-w-0",
    // The cell's `max-w-0` with `w-1/2` lets long text be cut off instead of widening the table.
    // The title keeps the full subject within reach.
    cell: ({ kind, subject, detail }) => (
      <>
        <p className="truncate" title={subject}>
          {subject}
        </p>
        <p className="truncate text-label text-faint">{auditDetailText(kind, detail)}</p>
      </>
    ),
  },
];

const kinds = AUDIT_KINDS.map((kind) => ({ value: kind, label: auditKindLabels[kind] }));
/**
 * Narrows the select's plain string to a known kind. Null or an unknown value fails the check, and
 * the handler then stores null, which means every kind.
 */
const isKind = (value: string | null): value is AuditKind => AUDIT_KINDS.some((kind) => kind === value);

export function AuditTab() {
  const [days, setDays] = useState(30);
  const [kind, setKind] = useState<AuditKind | null>(null);
  const [member, setMember] = useState("");
  // Shared by both queries below, so the member list always fits the chosen period and kind. Null
  // becomes undefined, which leaves the kind out of the filter.
  const filter = { days, kind: kind ?? undefined };
  const query = rpc.usage.audit.useQuery({ ...filter, member: member || undefined }, cloudRead);
  const events = query.data?.events ?? [];
  // Offer everybody, not only the chosen member, so that the admin can switch from one member to the next.
  const everybody =
    rpc.usage.audit.useQuery({ ...filter, member: undefined }, cloudRead).data?.events ?? events;
  // The set drops repeats, since a member appears once for each event: Bo, Al, Bo becomes Al, Bo.
  const members = [...new Set(everybody.map((event) => event.member))].sort();
  // Keeps the chosen member in the list even if a new period or kind has no events of theirs.
  // Without this, the select would have no option for its current value while the query still
  // filtered by it.
  const listed = member && !members.includes(member) ? [member, ...members] : members;
  return (
    <>
      <div className="flex flex-wrap items-center gap-3">
        <div className="w-40">
          <Select
            aria-label="Audit period"
            value={String(days)}
            onChange={({ target }) => setDays(Number(target.value))}
          >
            {optionsOf(PERIODS)}
          </Select>
        </div>
        <SearchableSelect
          aria-label="Audit kind"
          className="w-60!"
          value={kind}
          options={kinds}
          placeholder="Every kind"
          emptyLabel="No matching kind"
          onChange={(value) => setKind(isKind(value) ? value : null)}
        />
        <div className="w-52">
          <Select aria-label="Audit member" value={member} onChange={({ target }) => setMember(target.value)}>
            <option value="">Every member</option>
            {optionsOf(listed.map((name) => ({ value: name, label: name })))}
          </Select>
        </div>
        <span className="ml-auto text-label text-muted">
          {query.isPending && <Spinner />}
          {query.data &&
            (events.length === MAX_EVENTS ? "The newest 500 events" : counted(events.length, "event"))}
        </span>
      </div>
      <ReadState query={query} failure={(sentence) => `The audit log could not be read: ${sentence}`}>
        {() => (
          <DataTable
            label="Audit log"
            columns={columns}
            rows={events}
            keyOf={({ id }) => id}
            empty="No events in this period."
          />
        )}
      </ReadState>
    </>
  );
}
