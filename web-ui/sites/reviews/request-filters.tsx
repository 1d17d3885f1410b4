/*
 * Renders the controls that narrow the list of requests by status, source, client, page and search
 * text. It holds no state: the values come in through `filter`, and each change goes out through
 * `changeFilter` with only the field concerned. Status and source have fixed options, while
 * clients and pages are passed in by the caller.
 */
import { SearchInput } from "../../kit/search-input.js";
import { optionsOf, Select } from "../../kit/select.js";
import { type Choice, type InboxFilter, pageLabelOf } from "./inbox-rules.js";
import { changeFilter } from "./inbox-state.js";

const STATUSES: readonly { value: InboxFilter["status"]; label: string }[] = [
  { value: "active", label: "Open" },
  { value: "resolved", label: "Resolved" },
  { value: "all", label: "Open and resolved" },
];

const SOURCES: readonly { value: InboxFilter["source"]; label: string }[] = [
  { value: "all", label: "All sources" },
  { value: "site", label: "Live sites" },
  { value: "design", label: "Designs" },
];

/** Returns the options of a filter. The chosen one stays in the list, even if no request matches it any more. */
function withChosen(all: string, choices: readonly Choice[], value: string, label: string): Choice[] {
  // An empty value means "all" and has its own option. For example, if "/pricing" is chosen but
  // `choices` holds only "/" and "/about", the result is all, "/pricing", "/", "/about". Without
  // the extra option, the select would have none that matches its value.
  const isMissing = value !== "" && !choices.some((choice) => choice.value === value);
  return [{ value: "", label: all }, ...(isMissing ? [{ value, label }] : []), ...choices];
}

interface RequestFiltersProps {
  filter: InboxFilter;
  /**
   * These need no entry for "all", because `withChosen` puts one in front.
   */
  clients: readonly Choice[];
  pages: readonly Choice[];
}

export function RequestFilters({ filter, clients, pages }: RequestFiltersProps) {
  // Turns the plain string of a DOM event back into the narrow type of the filter without a cast,
  // by returning the value of the matching choice. The result is undefined if nothing matches.
  const valueIn = <Value extends string>(choices: readonly { value: Value }[], value: string) =>
    choices.find((choice) => choice.value === value)?.value;
  // A client that is missing from the choices is labelled with its raw value, whereas a missing
  // page gets its label from `pageLabelOf`.
  return (
    <div
      data-help="reviews#filters"
      className="grid grid-cols-[repeat(auto-fit,minmax(min(11rem,100%),1fr))] gap-2"
    >
      <Select
        aria-label="Status"
        value={filter.status}
        onChange={({ target }) => changeFilter({ status: valueIn(STATUSES, target.value) })}
      >
        {optionsOf(STATUSES)}
      </Select>
      <Select
        aria-label="Source"
        value={filter.source}
        onChange={({ target }) => changeFilter({ source: valueIn(SOURCES, target.value) })}
      >
        {optionsOf(SOURCES)}
      </Select>
      <Select
        aria-label="Client or site"
        value={filter.client}
        onChange={({ target }) => changeFilter({ client: target.value })}
      >
        {optionsOf(withChosen("All clients and sites", clients, filter.client, filter.client))}
      </Select>
      <Select
        aria-label="Page"
        value={filter.page}
        onChange={({ target }) => changeFilter({ page: target.value })}
      >
        {optionsOf(withChosen("All pages", pages, filter.page, pageLabelOf(filter.page)))}
      </Select>
      <SearchInput
        value={filter.search}
        aria-label="Search requests"
        placeholder="Search requests"
        onChange={(search) => changeFilter({ search })}
      />
    </div>
  );
}
