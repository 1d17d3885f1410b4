/*
 * Lets the user pick one of a project's open tickets by searching on the server. The typed search
 * goes through `useTickets`, and the result is narrowed to the current project and turned into
 * options. Every ticket shown is also remembered, so the chosen one keeps its label and title when
 * a later search leaves it out.
 */
import { keepPreviousData, skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { projectKeyOf } from "../../../common/tickets.js";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { emptyListText } from "../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { useSettled } from "../use-settled.js";

const FRESH_MS = 30_000;

export interface ChosenTicket {
  key: string;
  /**
   * Undefined if the title isn't known. The label then consists of the key alone.
   */
  title: string | undefined;
}

interface TicketFieldProps {
  projectKey: string | null;
  value: ChosenTicket | null;
  onChange: (ticket: ChosenTicket | null) => void;
}

/** Selects an open ticket of a project. */
export function TicketField({ projectKey, value, onChange }: TicketFieldProps) {
  const [search, setSearch] = useState("");
  const tickets = useTickets(projectKey, search);
  // Keeps the names of tickets that the current search doesn't find.
  const [seen] = useState(() => new Map<string, RpcOutputs["marrowby"]["issues"][number]>());
  // While another project's tickets load, the query still returns the previous ones, which mustn't
  // be offered here.
  const shown = (tickets.data ?? []).filter(({ key }) => projectKeyOf(key) === projectKey);
  for (const ticket of shown) seen.set(ticket.key, ticket);
  const options = shown.map(({ key, summary, status }) => ({
    value: key,
    label: `${key} ${summary} (${status})`,
  }));
  // Without this, the select would have no option for its own value as soon as a search misses the
  // chosen ticket.
  if (value && !shown.some(({ key }) => key === value.key)) {
    const known = seen.get(value.key);
    const label = known
      ? `${known.key} ${known.summary} (${known.status})`
      : `${value.key} ${value.title ?? ""}`;
    options.unshift({ value: value.key, label: label.trim() });
  }
  return (
    <Field label="Ticket">
      <SearchableSelect
        value={value?.key ?? null}
        options={options}
        disabled={projectKey === null}
        placeholder="Search tickets…"
        searchPlaceholder="Search tickets…"
        emptyLabel={tickets.isFetching ? "Loading…" : emptyListText(tickets, "No open tickets")}
        onQueryChange={setSearch}
        onChange={(key) => onChange(key ? { key, title: seen.get(key)?.summary ?? value?.title } : null)}
      />
    </Field>
  );
}

/** Returns the open tickets of a project. The form also uses this, to explain why there are none. */
export function useTickets(projectKey: string | null, search = "") {
  const q = useSettled(search).trim();
  // An empty `q` spreads to nothing, so a search of only spaces shares its cache entry with no
  // search at all.
  const input = projectKey === null ? skipToken : { projectKey, ...(q && { q }) };
  return rpc.marrowby.issues.useQuery(input, {
    staleTime: FRESH_MS,
    // Load the tickets again each time, because the status of a ticket changes with its card.
    refetchOnMount: "always",
    placeholderData: keepPreviousData,
  });
}

interface CreateTicketButtonProps {
  projectKey: string;
  title: string;
  isCreating: boolean;
  onClick: () => void;
}

/**
 * A title of only spaces disables the button too, as the ticket would have no name.
 */
export function CreateTicketButton({ projectKey, title, isCreating, onClick }: CreateTicketButtonProps) {
  return (
    <Button
      type="button"
      size="sm"
      className="self-start"
      disabled={isCreating || !title.trim()}
      onClick={onClick}
    >
      {isCreating ? "Creating ticket…" : `Create a ticket in ${projectKey} from the card title`}
    </Button>
  );
}
