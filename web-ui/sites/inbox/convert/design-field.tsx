/*
 * Offers the shared repository's designs in a searchable list and reports the path of the chosen
 * one. A single query supplies the options, the date in the hint and the reason for an empty list,
 * so a failed read is explained in the field itself.
 */
import { Field } from "../../../kit/field.js";
import { emptyListText } from "../../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { SearchableSelect } from "../../../kit/searchable-select.js";
import { dayTimeText } from "../../../shell/dates.js";

/**
 * Within a minute, showing the field again reuses the cached list instead of asking the server.
 */
const FRESH_MS = 60_000;

interface DesignFieldProps {
  /** The design's path in the shared repository. */
  value: string | null;
  onChange: (repoPath: string | null) => void;
}

export function DesignField({ value, onChange }: DesignFieldProps) {
  const { data, error, isPending } = rpc.board.dnaDesigns.useQuery(undefined, { staleTime: FRESH_MS });
  const copied = data?.clonedAt ? `; the repo copy here last changed ${dayTimeText(data.clonedAt)}` : "";
  return (
    <Field
      label="Start from an existing design"
      hint={`Optional. Picking one opens the session on that design's files instead of an empty worktree — including designs built on somebody else's machine, which have no card on yours. Newest first${copied}.`}
    >
      <SearchableSelect
        value={value}
        options={(data?.designs ?? []).map((design) => ({
          value: design.repoPath,
          label: designLabel(design),
        }))}
        placeholder="Search the shared repo…"
        emptyLabel={data?.reason ?? emptyListText({ data, error }, "No designs in the shared repo")}
        loading={isPending}
        onChange={onChange}
      />
    </Field>
  );
}

type Design = RpcOutputs["board"]["dnaDesigns"]["designs"][number];

/**
 * Without a version, its separator is dropped too: title "Home", version 2 and client "Shop" give
 * "Home · v2 — Shop", otherwise "Home — Shop".
 */
function designLabel({ title, version, client }: Design): string {
  return `${title}${version ? ` · v${version}` : ""} — ${client}`;
}
