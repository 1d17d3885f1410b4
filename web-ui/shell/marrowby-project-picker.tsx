import { keepPreviousData } from "@tanstack/react-query";
import { useState } from "react";
import { errorSentence } from "../kit/error-sentence.js";
import { Failure } from "../kit/failure.js";
import { emptyListText } from "../kit/read-failure.js";
import { rpc } from "../kit/rpc.js";
import { SearchableSelect } from "../kit/searchable-select.js";
import { type MarrowbyProject, marrowbyProjectLabel } from "./marrowby-projects.js";
import { useSettled } from "./use-settled.js";

const FRESH_MS = 30_000;
const MAX_SEARCH_LENGTH = 100;

export interface PinnedProject extends MarrowbyProject {
  /** Why the project is at the top. */
  note?: string;
}

export interface MarrowbyProjectPickerProps {
  /** The key of the selected project. */
  value: string | null;
  onChange: (project: MarrowbyProject | null) => void;
  /** Listed before the projects that the service finds. */
  pinned?: readonly PinnedProject[];
  placeholder?: string;
  id?: string;
  "aria-label"?: string;
  disabled?: boolean;
  className?: string;
}

/** Selects a project of Marrowby, the ticket service. */
export function MarrowbyProjectPicker(props: MarrowbyProjectPickerProps) {
  const {
    value,
    onChange,
    pinned = [],
    placeholder = "Choose a Marrowby project",
    className,
    ...rest
  } = props;
  const [search, setSearch] = useState("");
  const query = useSettled(search).trim().slice(0, MAX_SEARCH_LENGTH);
  const { data, error, isFetching } = rpc.marrowby.searchProjects.useQuery(query ? { q: query } : {}, {
    staleTime: FRESH_MS,
    placeholderData: keepPreviousData,
  });
  // Collects the projects of all responses, so that the selected one keeps its name when the search changes.
  const [known] = useState(() => new Map<string, MarrowbyProject>());
  for (const project of [...pinned, ...(data ?? [])]) {
    known.set(project.key, mergeProject(known.get(project.key), project));
  }
  const shown = projectsToOffer(pinned, data ?? [], search);
  if (value && !shown.some(({ key }) => key === value)) shown.unshift({ key: value, name: "" });
  return (
    <div className={className}>
      <SearchableSelect
        {...rest}
        value={value}
        options={shown.map(({ key, name, note }) => ({
          value: key,
          label: marrowbyProjectLabel(known.get(key) ?? { key, name }),
          secondary: note,
        }))}
        placeholder={placeholder}
        searchPlaceholder="Search Marrowby projects"
        emptyLabel={
          isFetching ? "Searching..." : emptyListText({ data, error }, "No Marrowby project matches")
        }
        onQueryChange={setSearch}
        onChange={(key) => onChange(key ? (known.get(key) ?? { key, name: "" }) : null)}
      />
      {error && <Failure className="mt-1.5 text-label">{errorSentence(error)}</Failure>}
    </div>
  );
}

/** Returns the pinned projects that match the search, then those that the service found. Lists each project once. */
function projectsToOffer(
  pinned: readonly PinnedProject[],
  found: readonly MarrowbyProject[],
  search: string,
): PinnedProject[] {
  const text = search.trim().toLowerCase();
  const fitting = pinned.filter((project) => marrowbyProjectLabel(project).toLowerCase().includes(text));
  const all = [...fitting, ...found];
  return all.filter(({ key }, index) => all.findIndex((other) => other.key === key) === index);
}

/** Combines what two lists know about a project, because one may have only its name and the other only its account. */
function mergeProject(before: MarrowbyProject | undefined, next: MarrowbyProject): MarrowbyProject {
  const { key, name, account } = next;
  return { key, name: name || (before?.name ?? ""), account: account || (before?.account ?? null) };
}
