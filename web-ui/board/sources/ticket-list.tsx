/*
 * Draws tickets as a scrollable list of buttons and reports the id of the clicked one; loading
 * that ticket is up to the parent.
 */
import { Spinner } from "../../kit/loading.js";

export interface PickProps {
  /** The selected ticket while it is being loaded. Null if there is none. */
  loadingId: number | null;
  onPick: (id: number) => void;
}

interface TicketListProps extends PickProps {
  tickets: readonly { id: number; title: string; project?: string }[];
}

/**
 * While loadingId is set, all rows are disabled, so no second pick can start from the list, and
 * the row with that id shows the spinner. With 7 loading, a click on 8 does nothing.
 */
export function TicketList({ tickets, loadingId, onPick }: TicketListProps) {
  return (
    <ul className="max-h-96 overflow-y-auto rounded-control border border-hairline p-1">
      {tickets.map(({ id, title, project }) => (
        <li key={id}>
          <button
            type="button"
            disabled={loadingId !== null}
            title={title}
            onClick={() => onPick(id)}
            className="focus-inset flex min-h-8 w-full items-center gap-2 rounded-control px-2.5 py-1.5 text-left transition-colors hover:bg-surface-2 disabled:pointer-events-none disabled:text-muted"
          >
            <span className="min-w-0 truncate">{title || "(untitled)"}</span>
            {project && (
              <span className="max-w-1/2 shrink-0 truncate text-label text-faint">{`· ${project}`}</span>
            )}
            {id === loadingId && <Spinner className="ml-auto" />}
          </button>
        </li>
      ))}
    </ul>
  );
}
