/*
 * Lists the brain's projects in a table that can be searched, and fills the detail of
 * `ListWithDetail` with a short list and a panel once a project is open. The loaded data goes
 * through `ReadState` to the table component, which holds the search text, the open project's slug
 * and the project that is getting a new client brain. Only the slug of the open project is kept,
 * so the panel gets the fresh row after each reload. One `useClientLinks` result serves the table,
 * the suggestions and the panel, so a running link request disables the table's pickers and the
 * suggestions together.
 */
import { useEffect, useRef, useState } from "react";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { DataTable } from "../../../kit/data-table.js";
import { ListWithDetail } from "../../../kit/list-with-detail.js";
import { cloudRead, type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { SearchInput } from "../../../kit/search-input.js";
import { ReadState } from "../../../shell/read-state.js";
import { useUnsavedListEdit } from "../log/entry-editor.js";
import {
  type BrainProjectRow,
  brainName,
  ClientBrainPicker,
  ClientBrainSuggestions,
  NewClientBrainDialog,
  useClientLinks,
} from "./client-brain-links.js";
import { MemorySync } from "./memory-sync.js";
import { BrainProjectPanel } from "./project-panel.js";

/**
 * Scrolls the list to the open project. `scrollIntoView` would scroll the screen too, which must stay at the project's
 * top.
 */
function showOpened(list: HTMLElement | null): void {
  // This function is used as a ref and keeps its identity between renders. So React calls it when
  // the list appears or goes away, not on each render, and the user's own scrolling is left alone.
  const opened = list?.querySelector<HTMLElement>('[aria-current="true"]');
  // React passes null when the list is removed. The open project can also be missing from the
  // list, because the search filters it.
  if (!list || !opened) return;
  const distance = opened.getBoundingClientRect().top - list.getBoundingClientRect().top;
  // The distance is measured on the screen, so it is added to the current scroll position. The row
  // lands a third of the way down: in an unscrolled list 240 high, a row 500 below the top gives
  // 500 - 80 = 420. The browser turns a negative result into 0.
  list.scrollTop += distance - list.clientHeight / 3;
}

/** Shows what the organization's brain knows about each project. */
export default function BrainProjectsBody() {
  const query = rpc.brain.projects.useQuery(undefined, cloudRead);
  return (
    <ReadState query={query} waiting="Loading.">
      {(data) => <BrainProjectsTable data={data} />}
    </ReadState>
  );
}

function BrainProjectsTable({ data }: { data: RpcOutputs["brain"]["projects"] }) {
  // `clientBrains` can be missing. Then the suggestions and the client column are left out.
  const { projects, clientBrains } = data;
  const links = useClientLinks();
  const [search, setSearch] = useState("");
  // Starts with the project of an unsaved edit, if there is one, so that the user gets back to it.
  // `useState` reads this value on the first render only, so a later edit doesn't switch the
  // project.
  const [openSlug, open] = useState(useUnsavedListEdit()?.project ?? null);
  const [newFor, setNewFor] = useState<BrainProjectRow | null>(null);
  const top = useRef<HTMLDivElement>(null);
  // Runs when another project is opened. Closing sets the slug to null, which leaves the scroll
  // position as it is.
  useEffect(() => {
    if (openSlug) top.current?.scrollIntoView({ block: "start" });
  }, [openSlug]);

  const words = search.trim().toLowerCase();
  // An empty search matches every project, because each text contains the empty string. Otherwise
  // the whole search text must occur within one of the three texts: "acme web" doesn't match a
  // project named "Web" whose client is "Acme".
  const shown = projects.filter(({ name, slug, clientBrain }) =>
    [name, slug, brainName(clientBrains ?? [], clientBrain)].some((text) =>
      text.toLowerCase().includes(words),
    ),
  );
  // Looks in all projects and not in `shown`, so typing in the search doesn't close the open one.
  // If the project is gone after a reload, this is undefined and the detail closes.
  const opened = projects.find(({ slug }) => slug === openSlug);
  return (
    <div ref={top} className="flex scroll-mt-4 flex-col gap-4">
      <div className="max-w-80">
        <SearchInput
          aria-label="Search projects"
          placeholder="Search by project or client"
          value={search}
          onChange={setSearch}
        />
      </div>
      {!opened && clientBrains && (
        <ClientBrainSuggestions projects={projects} clientBrains={clientBrains} links={links} />
      )}
      {projects.length === 0 && <p className="text-muted">No projects in the brain yet.</p>}
      {projects.length > 0 && shown.length === 0 && (
        <p className="text-muted">{`No project matches "${search.trim()}".`}</p>
      )}
      <ListWithDetail
        detail={
          opened ? (
            <div className="flex flex-col gap-6 @container lg:flex-row">
              <ul
                ref={showOpened}
                className="flex max-h-60 shrink-0 flex-col overflow-y-auto lg:sticky lg:top-4 lg:max-h-[60vh] lg:w-40 lg:self-start"
              >
                {shown.map(({ slug, name }) => (
                  <li key={slug}>
                    <button
                      type="button"
                      aria-current={slug === openSlug}
                      onClick={() => open(slug)}
                      className={classNames(
                        "focus-inset min-h-8 w-full truncate rounded-control px-2.5 text-left transition-colors",
                        slug === openSlug ? "bg-accent-soft text-ink" : "text-muted hover:bg-surface-2",
                      )}
                    >
                      {name}
                    </button>
                  </li>
                ))}
              </ul>
              <BrainProjectPanel
                key={opened.slug}
                project={opened}
                clientBrains={clientBrains}
                links={links}
                onNewBrain={() => setNewFor(opened)}
                onClose={() => open(null)}
              />
            </div>
          ) : null
        }
      >
        {shown.length > 0 && (
          <DataTable
            label="Projects in the brain"
            rows={shown}
            keyOf={({ slug }) => slug}
            empty=""
            onOpenRow={({ slug }) => open(slug)}
            columns={[
              {
                key: "project",
                label: "Project",
                cell: ({ slug, name }) => (
                  <button
                    type="button"
                    onClick={() => open(slug)}
                    className="text-left font-medium wrap-anywhere hover:underline"
                  >
                    {name}
                  </button>
                ),
              },
              {
                key: "entries",
                label: "Entries",
                isNumber: true,
                cell: ({ active }) => active.toLocaleString(),
              },
              ...(clientBrains
                ? [
                    {
                      key: "client",
                      label: "Client brain",
                      // The extra button accepts the suggested client with one click. It needs a
                      // project without a client, so it can't replace an existing link. The picker
                      // beside it can.
                      cell: (project: BrainProjectRow) => (
                        <span className="flex flex-wrap items-center gap-2">
                          <ClientBrainPicker
                            project={project}
                            clientBrains={clientBrains}
                            disabled={links.isBusy}
                            onPick={(brain) => void links.link(project.slug, brain)}
                            onNew={() => setNewFor(project)}
                          />
                          {!project.clientBrain && project.suggested && (
                            <Button
                              type="button"
                              size="sm"
                              disabled={links.isBusy}
                              onClick={() => void links.link(project.slug, project.suggested)}
                            >
                              {brainName(clientBrains, project.suggested)}?
                            </Button>
                          )}
                        </span>
                      ),
                    },
                  ]
                : []),
              {
                key: "sync",
                label: "Sync notes",
                cell: (project) => <MemorySync project={project} />,
              },
            ]}
          />
        )}
      </ListWithDetail>
      {newFor && (
        <NewClientBrainDialog
          project={newFor}
          onClose={() => setNewFor(null)}
          onCreated={() => {
            // The dialog calls this after the project list was reloaded, so the panel opens with
            // the new state of the project.
            open(newFor.slug);
            setNewFor(null);
          }}
        />
      )}
    </div>
  );
}
