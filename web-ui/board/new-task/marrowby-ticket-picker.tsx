/*
 * Renders the ticket part of the new-task form as a controlled field: the parent holds the
 * `MarrowbyTicketChoice`, and each change goes back through `onChange`. The project comes from the
 * board's link until the user picks another one, which is kept in local state. That project
 * decides where a new ticket is created and which open tickets are listed. A change of project
 * passes through `choiceInProject`, so a ticket selected in one project isn't carried into
 * another.
 */
import { keepPreviousData } from "@tanstack/react-query";
import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { HelpTip } from "../../kit/help-tip.js";
import { emptyListText } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { Select } from "../../kit/select.js";
import { MarrowbyProjectPicker, type PinnedProject } from "../../shell/marrowby-project-picker.js";
import {
  type MarrowbyProject,
  marrowbyProjectLabel,
  recentMarrowbyProjects,
} from "../../shell/marrowby-projects.js";
import { useSettled } from "../../shell/use-settled.js";
import { choiceInProject, choiceOf, type MarrowbyTicketChoice, ticketChoices } from "./marrowby-ticket.js";

const LINK_FRESH_MS = 60_000;
const TICKETS_FRESH_MS = 30_000;

interface MarrowbyTicketPickerProps {
  slug: string;
  value: MarrowbyTicketChoice;
  onChange: (choice: MarrowbyTicketChoice) => void;
}

/** Selects the ticket that the card's time is logged on. Shows nothing if the board doesn't use the ticket service. */
export function MarrowbyTicketPicker({ slug, value, onChange }: MarrowbyTicketPickerProps) {
  // `data` is undefined until the first answer arrives, so the field stays hidden while the link
  // loads.
  const link = rpc.marrowby.projectLink.useQuery({ slug }, { staleTime: LINK_FRESH_MS }).data;
  // Null means that the board's project applies. This is separate state because a choice of kind
  // "existing" has no field for its project.
  const [picked, setPicked] = useState<MarrowbyProject | null>(null);
  // The hooks stand above this return, because React needs the same hooks in the same order on
  // every render.
  if (!link?.connected || !link.enabled) return null;
  const ofBoard = link.projectKey ? { key: link.projectKey, name: link.projectName ?? "" } : null;
  const project = picked ?? ofBoard;
  // Clearing the picker passes null, which falls back to the board's project. With board project A
  // and picked project B, clearing compares B with A and empties a selected ticket. Picking B
  // again compares B with B and keeps it.
  const choose = (next: MarrowbyProject | null) => {
    setPicked(next);
    // `project` still has the value from this render although `setPicked` was called, so it serves
    // as the project before the change.
    onChange(choiceInProject(value, project?.key, (next ?? ofBoard)?.key));
  };
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <div className="flex items-center gap-1.5">
        <span className="text-label font-medium text-muted">Marrowby Ticket</span>
        <HelpTip text="Time logged from this card goes to this ticket. It starts on this board's Marrowby project. Pick another project for work that belongs to a related one. Optional." />
      </div>
      <div className="grid gap-3 md:grid-cols-3">
        <Select
          aria-label="Marrowby ticket"
          value={value.kind}
          onChange={(event) => onChange(choiceOf(event.target.value, project?.key))}
        >
          {ticketChoices.map(({ value: kind, label }) => (
            <option key={kind} value={kind}>
              {label}
            </option>
          ))}
        </Select>
        {value.kind !== "none" && (
          <MarrowbyProjectPicker
            aria-label="Marrowby project for the ticket"
            value={project?.key ?? null}
            pinned={pinnedProjects(ofBoard, slug)}
            onChange={choose}
          />
        )}
        {value.kind === "existing" && project && (
          <OpenTicketSelect key={project.key} projectKey={project.key} value={value} onChange={onChange} />
        )}
      </div>
      {value.kind === "new" && (
        <p className="text-label text-faint">
          {project
            ? `The ticket is created in ${marrowbyProjectLabel(project)} when you create the card, assigned to you.`
            : "Choose the Marrowby project for the new ticket."}
        </p>
      )}
    </div>
  );
}

/**
 * Puts the board's own project, if it has one, ahead of those recently used on this board.
 */
function pinnedProjects(ofBoard: MarrowbyProject | null, slug: string): PinnedProject[] {
  const recent = recentMarrowbyProjects(slug).map((project) => ({ ...project, note: "Used on this board" }));
  return ofBoard ? [{ ...ofBoard, note: "This board" }, ...recent] : recent;
}

interface OpenTicketSelectProps {
  projectKey: string;
  value: Extract<MarrowbyTicketChoice, { kind: "existing" }>;
  onChange: (choice: MarrowbyTicketChoice) => void;
}

/**
 * The parent gives this component the project's key as its React `key`. Another project therefore
 * starts with an empty search and without the previous project's tickets, which `keepPreviousData`
 * would otherwise go on showing while the new ones load.
 */
function OpenTicketSelect({ projectKey, value, onChange }: OpenTicketSelectProps) {
  const [search, setSearch] = useState("");
  const q = useSettled(search).trim();
  // A search of only spaces is trimmed to nothing and leaves `q` out, so it shares the cached
  // result of the unfiltered list.
  const input = q ? { projectKey, q } : { projectKey };
  const { data, error, isFetching } = rpc.marrowby.issues.useQuery(input, {
    staleTime: TICKETS_FRESH_MS,
    placeholderData: keepPreviousData,
  });
  const tickets = data ?? [];
  const options = tickets.map(({ key, summary, status }) => ({
    value: key,
    label: `${key} ${summary} (${status})`,
  }));
  // The selected ticket can be absent from the list while it loads or when the search doesn't
  // match it. It is then added on top, so that the select can still show its label. For key "AB-7"
  // and title "Fix login" that is "AB-7 Fix login", without a status, because the choice stores
  // none.
  if (value.key && !tickets.some(({ key }) => key === value.key)) {
    options.unshift({ value: value.key, label: `${value.key} ${value.title}` });
  }
  return (
    <div className="min-w-0">
      <SearchableSelect
        aria-label="Open Marrowby ticket"
        value={value.key || null}
        options={options}
        placeholder={`Choose a ticket in ${projectKey}`}
        searchPlaceholder="Search tickets"
        emptyLabel={isFetching ? "Searching..." : emptyListText({ data, error }, "No open ticket matches")}
        onQueryChange={setSearch}
        onChange={(key) =>
          onChange({
            kind: "existing",
            key: key ?? "",
            title:
              tickets.find((ticket) => ticket.key === key)?.summary ?? (key === value.key ? value.title : ""),
          })
        }
      />
      {error && <Failure className="mt-1.5 text-label">{errorSentence(error)}</Failure>}
    </div>
  );
}
