import { skipToken } from "@tanstack/react-query";
import { useEffect } from "react";
import { rpc } from "../../../kit/rpc.js";
import { SearchableSelect } from "../../../kit/searchable-select.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { labelName } from "../../../shell/mail/label-name.js";

const NAMES_FRESH_MS = 5 * 60_000;
const MAX_PLAIN_LABELS = 5;
const ALL = { value: "", label: "All labels" };

/** Whether the user or a program created a label. Its id says nothing, unlike that of Gmail's own labels. */
const isOwnLabel = (id: string) => id.startsWith("Label_");

interface LabelFilterProps {
  ids: readonly string[];
  value: string | null;
  onChange: (id: string | null) => void;
}

/** Filters the threads by one of Gmail's labels. Hidden if there are none. */
export function LabelFilter({ ids, value, onChange }: LabelFilterProps) {
  const isShown = ids.length > 0 || value !== null;
  const { data: names, refetch } = rpc.inbox.listLabels.useQuery(isShown ? undefined : skipToken, {
    staleTime: NAMES_FRESH_MS,
    retry: false,
  });
  const isNamed = (id: string) => !isOwnLabel(id) || names?.some((label) => label.id === id) === true;
  const newLabels = names ? ids.filter((id) => !isNamed(id)).join(" ") : "";
  // A label can be newer than the list of names, such as the one that the first card from a mail creates.
  useEffect(() => {
    if (newLabels) void refetch();
  }, [newLabels, refetch]);
  if (!isShown) return null;
  const named = ids.filter(isNamed);
  // Keep the chosen label in the list even if no thread has it, otherwise the field couldn't show it.
  const offered = value === null || named.includes(value) ? named : [...named, value];
  const options = [
    ALL,
    ...offered.map((id) => ({
      value: id,
      label: labelName(names?.find((label) => label.id === id) ?? { id, name: id }),
    })),
  ];
  const choose = (id: string | null) => onChange(id || null);
  return (
    <div className="min-w-0 flex-1 basis-32">
      {ids.length > MAX_PLAIN_LABELS ? (
        <SearchableSelect
          aria-label="Label"
          value={value ?? ""}
          options={options}
          placeholder="Filter by label…"
          emptyLabel="No labels"
          onChange={choose}
        />
      ) : (
        <Select aria-label="Label" value={value ?? ""} onChange={({ target }) => choose(target.value)}>
          {optionsOf(options)}
        </Select>
      )}
    </div>
  );
}
