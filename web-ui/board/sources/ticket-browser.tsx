/*
 * Leads the user down to a ticket in three dependent queries: the projects load at once, the
 * tasklists wait for a project and the tickets wait for a tasklist. The two selected ids are the
 * only local state, and the later queries follow from them. A click in the resulting list goes to
 * the parent's onPick, and the parent also decides how a failure is drawn.
 */
import { skipToken } from "@tanstack/react-query";
import { type ReactNode, useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { emptyListText } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { type PickProps, TicketList } from "./ticket-list.js";

interface TicketBrowserProps extends PickProps {
  showFailure: (failure: string | null) => ReactNode;
}

/** Lets the user select a project, then one of its lists, then a ticket. */
export function TicketBrowser({ showFailure, ...picking }: TicketBrowserProps) {
  const [projectId, setProjectId] = useState<number | null>(null);
  const [tasklistId, setTasklistId] = useState<number | null>(null);
  const projects = rpc.teamwork.listProjects.useQuery(undefined, { retry: false });
  // skipToken keeps the query from running until there is an id. Such a query still counts as
  // pending, which is why the tasklist select below looks at isFetching and the loading text for
  // tickets also checks tasklistId.
  const tasklists = rpc.teamwork.listTasklists.useQuery(projectId === null ? skipToken : { projectId }, {
    retry: false,
  });
  const tickets = rpc.teamwork.listTasksInTasklist.useQuery(
    tasklistId === null ? skipToken : { tasklistId },
    { retry: false },
  );
  // Reports the earliest failing step, since the later ones depend on it.
  const error = projects.error ?? tasklists.error ?? tickets.error;
  return (
    <>
      <div className="grid gap-2 sm:grid-cols-2">
        <SearchableSelect
          aria-label="Project"
          value={projectId === null ? null : String(projectId)}
          options={(projects.data ?? []).map(({ id, name, company }) => ({
            value: String(id),
            label: name,
            ...(company && { secondary: company }),
          }))}
          loading={projects.isPending}
          placeholder="— Pick a project —"
          searchPlaceholder="Search projects..."
          emptyLabel={emptyListText(projects, "No matches")}
          onChange={(id) => {
            // The select works with strings. Null needs its own case, because Number(null) is 0,
            // which would count as a selected project.
            setProjectId(id === null ? null : Number(id));
            // A tasklist belongs to one project, so keeping it would leave tickets of the former
            // project on screen.
            setTasklistId(null);
          }}
        />
        <SearchableSelect
          aria-label="Tasklist"
          value={tasklistId === null ? null : String(tasklistId)}
          options={(tasklists.data ?? []).map(({ id, name }) => ({ value: String(id), label: name }))}
          loading={tasklists.isFetching}
          disabled={projectId === null}
          placeholder="— Pick a tasklist —"
          searchPlaceholder="Search tasklists..."
          emptyLabel={emptyListText(tasklists, "No matches")}
          onChange={(id) => setTasklistId(id === null ? null : Number(id))}
        />
      </div>
      {showFailure(error && errorSentence(error, "Failed to load Teamwork projects."))}
      {tasklistId === null && <p className="text-muted">Pick a project and tasklist to see its tickets.</p>}
      {tasklistId !== null && tickets.isPending && <p className="text-muted">Loading tickets…</p>}
      {tickets.data?.length === 0 && <p className="text-muted">No open tickets in this tasklist.</p>}
      {tickets.data && tickets.data.length > 0 && <TicketList tickets={tickets.data} {...picking} />}
    </>
  );
}
