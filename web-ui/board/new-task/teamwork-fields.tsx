import { skipToken } from "@tanstack/react-query";
import { type ReactNode, useEffect, useRef } from "react";
import { Avatar } from "../../kit/avatar.js";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { HelpTip } from "../../kit/help-tip.js";
import { Input } from "../../kit/input.js";
import { useLayer } from "../../kit/layer.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { AssigneePicker } from "../../shell/cards/assignee-picker.js";
import { useSettled } from "../../shell/use-settled.js";
import { type TaskDraft, useDraftState } from "./task-draft.js";
import type { TaskData } from "./use-task-data.js";

const MIN_SEARCH_LENGTH = 2;

/** The card's assignee and its Teamwork ticket. Shows nothing if the project uses neither. */
export function TeamworkFields({ draft, data }: { draft: TaskDraft; data: TaskData }) {
  const flags = data.project?.teamworkFlags;
  const hasTicket = data.hasTeamwork && flags?.enabled;
  if (!flags?.assignees && !hasTicket) return null;
  return (
    <div className="grid gap-x-8 gap-y-5 md:grid-cols-2">
      {flags?.assignees && <AssigneeField draft={draft} />}
      {hasTicket && <TicketField draft={draft} />}
    </div>
  );
}

function AssigneeField({ draft }: { draft: TaskDraft }) {
  const { assignee, isPickingAssignee } = useDraftState(draft).form;
  const stopPicking = () => draft.change({ isPickingAssignee: false });
  return (
    <LabelledGroup
      label="Primary Assignee"
      help="Teamwork user this task belongs to. Sessions won't start unless the assignee resolves to you (or is reassigned). Optional."
    >
      {assignee ? (
        <div className="flex min-h-8.5 items-center gap-2">
          <Avatar name={assignee.name} />
          <span className="min-w-0 truncate" title={assignee.name}>
            {assignee.name}
          </span>
          <Button type="button" variant="ghost" size="sm" onClick={() => draft.change({ assignee: null })}>
            Clear
          </Button>
        </div>
      ) : isPickingAssignee ? (
        <OpenPicker onEscape={stopPicking}>
          <AssigneePicker
            onPick={(pick) => draft.change({ assignee: pick, isPickingAssignee: false })}
            onCancel={stopPicking}
          />
        </OpenPicker>
      ) : (
        <Button
          type="button"
          variant="ghost"
          onClick={() => draft.change({ isPickingAssignee: true })}
          className="self-start border border-dashed border-hairline-strong"
        >
          + Assign primary (optional)
        </Button>
      )}
    </LabelledGroup>
  );
}

/** Escape closes the picker before it closes the dialog. */
function OpenPicker({ onEscape, children }: { onEscape: () => void; children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);
  useLayer({ isOpen: true, element, onEscape });
  // Scroll to the picker, because it opens at the end of the form and may be out of view.
  useEffect(() => {
    element.current?.scrollIntoView({ block: "nearest" });
  }, []);
  return <div ref={element}>{children}</div>;
}

const TICKET_HELP =
  "Link this card to a Teamwork ticket. Column moves on the board mirror back to Teamwork (stage transitions, assignee handoff).";

function TicketField({ draft }: { draft: TaskDraft }) {
  const { teamworkTicket: ticket, ticketSearch } = useDraftState(draft).form;
  const query = useSettled(ticketSearch);
  const isSearched = !ticket && ticketSearch !== "" && query.length >= MIN_SEARCH_LENGTH;
  const search = rpc.teamwork.searchTickets.useQuery(isSearched ? { query } : skipToken, { retry: false });
  const failure = useReadFailure(search);
  const found = search.data ?? [];
  if (ticket) {
    return (
      <LabelledGroup label="Teamwork Ticket" help={TICKET_HELP}>
        <div className="flex min-h-8.5 items-center gap-2">
          <span className="min-w-0 truncate" title={ticket.title}>
            {`#${ticket.id} ${ticket.title}`}
          </span>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            onClick={() => draft.change({ teamworkTicket: null, ticketSearch: "" })}
          >
            remove
          </Button>
        </div>
      </LabelledGroup>
    );
  }
  return (
    <div className="flex min-w-0 flex-col gap-2">
      <Field label="Teamwork Ticket" help={TICKET_HELP}>
        <Input
          value={ticketSearch}
          placeholder="Search tickets..."
          onChange={(event) => draft.change({ ticketSearch: event.target.value })}
        />
      </Field>
      {isSearched && failure && (
        <OpenPicker onEscape={() => draft.change({ ticketSearch: "" })}>
          <Failure className="text-label">{failure}</Failure>
        </OpenPicker>
      )}
      {found.length > 0 && (
        <OpenPicker onEscape={() => draft.change({ ticketSearch: "" })}>
          <ul className="max-h-48 overflow-y-auto rounded-control border border-hairline p-1">
            {found.map(({ id, title, project }) => (
              <li key={id}>
                <button
                  type="button"
                  title={title}
                  onClick={() => draft.change({ teamworkTicket: { id, title }, ticketSearch: "" })}
                  className="focus-inset block min-h-8 w-full truncate rounded-control px-2.5 text-left transition-colors hover:bg-surface-2"
                >
                  {`#${id} ${title} (${project})`}
                </button>
              </li>
            ))}
          </ul>
        </OpenPicker>
      )}
    </div>
  );
}

/** Looks like a `Field`, but contains several controls. */
function LabelledGroup({ label, help, children }: { label: string; help: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a legend can't share its line with the help.
    <div role="group" aria-label={label} className="flex min-w-0 flex-col gap-1.5">
      <div className="flex items-center gap-1.5">
        <span className="text-label font-medium text-muted">{label}</span>
        <HelpTip text={help} />
      </div>
      {children}
    </div>
  );
}
