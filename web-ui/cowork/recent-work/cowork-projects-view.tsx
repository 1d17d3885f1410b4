/*
 * Joins two separately loaded lists, projects and items, into one card per active project. The
 * view computes the count and date of each card anew at every render, so they follow the polled
 * items. Choosing a card only reports the project's id to the parent, while the dialog for a new
 * project is opened and closed here.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import {
  COWORK_POLL_MS,
  type CoworkItem,
  useCoworkItems,
  useCoworkProjects,
} from "../../shell/cowork/cowork-items.js";
import { dayText } from "../../shell/dates.js";
import { ReadState } from "../../shell/read-state.js";
import { activeProjects } from "./group-items.js";
import { NewProjectDialog } from "./project-dialogs.js";

/** Lists Cowork's projects, each with its number of chats and its last change. */
export function CoworkProjectsView({ onSelect }: { onSelect: (projectId: string) => void }) {
  const projects = useCoworkProjects();
  // Falls back to an empty list, so the projects can be shown before the items have arrived.
  const items = useCoworkItems({ pollMs: COWORK_POLL_MS }).data ?? [];
  const [isNew, setNew] = useState(false);
  return (
    <section className="mx-auto flex w-full max-w-208 flex-col gap-4 p-6">
      <div className="flex items-center justify-between gap-4">
        <h2 className="text-title">Projects</h2>
        <Button type="button" onClick={() => setNew(true)}>
          + New project
        </Button>
      </div>
      <ReadState query={projects}>
        {(all) => {
          // Filtered before the test for emptiness: a user whose projects are all archived also
          // gets the hint to create one.
          const active = activeProjects(all);
          if (active.length === 0) {
            return <p className="text-muted">No projects yet. Create one to group related chats.</p>;
          }
          return (
            <ul className="grid gap-3 @xl:grid-cols-2">
              {active.map(({ id, name, updatedAt }) => {
                const own = items.filter((item) => item.projectId === id && !item.archived);
                // The latest change of a chat wins, even over a later change of the project
                // itself. The project's own time is used only if it has no chats that aren't
                // archived.
                const date = dayText(lastUpdate(own) ?? updatedAt);
                return (
                  <li key={id}>
                    <button
                      type="button"
                      title={name}
                      onClick={() => onSelect(id)}
                      className="flex w-full flex-col gap-1 rounded-card border border-hairline bg-surface-1 p-4 text-left transition-colors hover:border-hairline-strong hover:bg-surface-2"
                    >
                      <span className="w-full truncate font-medium">{name}</span>
                      <span className="text-label text-muted">
                        {[counted(own.length, "chat"), date].filter(Boolean).join(" · ")}
                      </span>
                    </button>
                  </li>
                );
              })}
            </ul>
          );
        }}
      </ReadState>
      {isNew && <NewProjectDialog onClose={() => setNew(false)} />}
    </section>
  );
}

/**
 * Sorts the times as text, which is only right while they share one format with the largest unit
 * first: "2024-05-09" comes before "2024-05-10". The map creates a new array, so the sort doesn't
 * reorder the caller's items. An empty list gives undefined, which lets the caller fall back.
 */
function lastUpdate(items: readonly CoworkItem[]): string | undefined {
  return items
    .map(({ updatedAt }) => updatedAt)
    .sort()
    .at(-1);
}
