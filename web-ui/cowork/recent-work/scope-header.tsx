/*
 * Draws the controls above the list: a menu that picks the scope, the status key, a button for a
 * new project and, for a selected project, a second row with a way back and its options. It holds
 * no state. A choice of scope goes up through `onScope`, and each action on projects only asks for
 * a dialog through `onDialog`, so nothing is renamed or removed here.
 */
import type { CoworkerProject } from "../../../common/records/cowork.js";
import { Button } from "../../kit/button.js";
import { DropdownMenu } from "../../kit/dropdown-menu.js";
import { Icon } from "../../kit/icon.js";
import type { ProjectScope } from "./group-items.js";
import type { ProjectDialog } from "./project-dialogs.js";
import { StatusKey } from "./status-key.js";

type Project = Readonly<CoworkerProject>;

interface ScopeHeaderProps {
  scope: ProjectScope;
  /**
   * Undefined for the scopes "all" and "main", which aren't projects. The second row depends on
   * it.
   */
  selected: Project | undefined;
  /** Without archived projects. */
  projects: readonly Project[];
  /**
   * Hides the second row while the archive is shown. The scope itself stays, so the row returns
   * with the same project afterwards.
   */
  isArchive: boolean;
  onScope: (scope: ProjectScope) => void;
  onDialog: (dialog: ProjectDialog) => void;
}

/** Shows which project the list is filtered by, and a menu for managing projects. */
export function ScopeHeader(props: ScopeHeaderProps) {
  const { scope, selected, projects, isArchive, onScope, onDialog } = props;
  // A selected project's name comes first, then the fixed names. The scope "main" gives "Main",
  // and "all" gives "All work".
  const name = selected?.name ?? (scope === "main" ? "Main" : "All work");
  return (
    <>
      <div className="flex items-center gap-1">
        <DropdownMenu
          trigger={
            <>
              <span className="truncate">{name}</span> ▾
            </>
          }
          triggerVariant="ghost"
          triggerClassName="-ml-1.5 min-w-0 shrink! px-1.5! text-ink!"
          triggerTitle={name}
          items={[
            { id: "all", label: "All work", onSelect: () => onScope("all") },
            { id: "main", label: "Main", onSelect: () => onScope("main") },
            ...projects.map((project, index) => ({
              id: project.id,
              label: project.name,
              startsGroup: index === 0,
              // The project's id is itself the scope. Only the first project starts a group, so
              // all projects stand together below "Main", and without projects no empty group is
              // left behind.
              onSelect: () => onScope(project.id),
            })),
            {
              id: "manage",
              label: "Manage projects...",
              startsGroup: true,
              // Needs no project, unlike "rename" and "remove", so it is offered even when the
              // list of projects is empty.
              onSelect: () => onDialog({ kind: "manage" }),
            },
          ]}
        />
        <StatusKey />
        <Button
          type="button"
          variant="ghost"
          size="sm"
          className="-mr-1.5 ml-auto px-1.5!"
          onClick={() => onDialog({ kind: "new" })}
        >
          + New project
        </Button>
      </div>
      {selected && !isArchive && (
        <div className="flex items-center justify-between">
          <Button
            type="button"
            variant="ghost"
            size="sm"
            className="-ml-1.5 px-1.5!"
            onClick={() => onScope("all")}
          >
            <Icon name="chevron-left" className="size-3" /> All work
          </Button>
          <DropdownMenu
            trigger={<Icon name="menu-dots" />}
            triggerVariant="ghost"
            triggerClassName="px-2!"
            triggerLabel="Project options"
            triggerTitle="Project options"
            align="right"
            items={[
              { label: "Rename", onSelect: () => onDialog({ kind: "rename", project: selected }) },
              {
                label: "Remove project",
                danger: true,
                // `selected` can't be undefined here, because the whole row is drawn only when it
                // is set. The dialog receives the project itself and not just its id.
                onSelect: () => onDialog({ kind: "remove", project: selected }),
              },
            ]}
          />
        </div>
      )}
    </>
  );
}
