import { DragArea } from "../../../kit/drag/drag-area.js";
import { useDragHint } from "../../../kit/drag/drag-context.js";
import { DragItem } from "../../../kit/drag/drag-item.js";
import { DragList } from "../../../kit/drag/drag-list.js";
import type { Drop } from "../../../kit/drag/drag-store.js";
import type { MenuItem } from "../../../kit/dropdown-menu.js";
import { Icon } from "../../../kit/icon.js";
import { MenuRow } from "../../menu-row.js";
import { type Level, listIdOf } from "./levels.js";
import { ProjectButton } from "./project-row.js";
import type { Group, Project } from "./records.js";
import type { ProjectNotes } from "./sidebar-data.js";

interface FlatListProps {
  shown: Level<Group, Project>;
  /** The group whose content is shown. Null at the top level and during a search. */
  current: string | null;
  /** Whether the list shows search results. They can't be reordered, because they come from many levels. */
  isSearch: boolean;
  notesOf: (project: Project) => ProjectNotes;
  activeProject: string | null;
  onSelectProject: (id: string) => void;
  onOpenGroup: (id: string) => void;
  onDrop: (drop: Drop) => void;
  groupMenu: (group: Group) => MenuItem[];
  projectMenu: (project: Project) => MenuItem[];
}

/** Shows the groups and projects of a single level, or the search results. */
export function FlatList(props: FlatListProps) {
  const { shown, current, isSearch, notesOf, activeProject } = props;
  return (
    <DragArea onDrop={props.onDrop} disabled={isSearch}>
      <DragList
        id={listIdOf("groups", current)}
        kind="group"
        label="Groups"
        className="flex flex-col gap-0.5"
      >
        {shown.groups.map((group) => (
          <DragItem key={group.id} id={group.id} label={group.name}>
            <MenuRow menuLabel="Group actions" items={props.groupMenu(group)}>
              <GroupButton name={group.name} onOpen={() => props.onOpenGroup(group.id)} />
            </MenuRow>
          </DragItem>
        ))}
      </DragList>
      <DragList
        id={listIdOf("projects", current)}
        kind="project"
        label="Projects"
        className="mt-0.5 flex flex-col gap-0.5"
      >
        {shown.projects.map((project) => (
          <DragItem key={project.id} id={project.id} label={project.name}>
            <MenuRow menuLabel={`Project actions for ${project.name}`} items={props.projectMenu(project)}>
              <ProjectButton
                project={project}
                notes={notesOf(project)}
                isActive={project.id === activeProject}
                onSelect={() => props.onSelectProject(project.id)}
              />
            </MenuRow>
          </DragItem>
        ))}
      </DragList>
    </DragArea>
  );
}

function GroupButton({ name, onOpen }: { name: string; onOpen: () => void }) {
  const hint = useDragHint();
  return (
    <button
      type="button"
      data-drag-grip=""
      aria-describedby={hint}
      onClick={onOpen}
      className="focus-inset flex h-8 w-full items-center gap-1.5 rounded-control px-2 text-left transition-colors group-hover/row:bg-surface-2 group-hover/row:pr-8 group-data-open/row:bg-surface-2 group-data-open/row:pr-8 group-has-focus-visible/row:pr-8"
    >
      <Icon name="folder" className="text-muted" />
      <span title={name} className="min-w-0 flex-1 truncate">
        {name}
      </span>
    </button>
  );
}
