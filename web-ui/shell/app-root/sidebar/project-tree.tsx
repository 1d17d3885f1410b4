/*
 * Draws groups and projects as a tree whose rows can be dragged. TreeLevel renders the direct
 * contents of one parent and calls itself for each open group, with that group as the parent and a
 * depth one greater. Every level has a list for groups and a list for projects, and the list ids
 * carry the parent, so the check for a drop can find the target group from the list id alone.
 * Which groups are open comes from the shared folder expansion, and a drop is handed to the
 * caller, which has to change the data.
 */
import { classNames } from "../../../kit/class-names.js";
import { DragArea } from "../../../kit/drag/drag-area.js";
import { useDragHint } from "../../../kit/drag/drag-context.js";
import { DragItem } from "../../../kit/drag/drag-item.js";
import { DragList } from "../../../kit/drag/drag-list.js";
import type { Drop } from "../../../kit/drag/drag-store.js";
import type { MenuItem } from "../../../kit/dropdown-menu.js";
import { type FolderExpansion, useFolderExpansion, writeFolderExpansion } from "../../folder-expansion.js";
import { MenuRow } from "../../menu-row.js";
import { groupOfList, type Level, levelOf, listIdOf, withSubgroups } from "./levels.js";
import { CloudMark, NeedsInput, WorkBadges, WorkStripe } from "./project-row.js";
import type { Group, Project } from "./records.js";
import type { ProjectNotes } from "./sidebar-data.js";
import { ChevronIcon, FolderIcon } from "./sidebar-icons.js";

interface ProjectTreeProps {
  all: Level<Group, Project>;
  notesOf: (project: Project) => ProjectNotes;
  /**
   * The id of the project to highlight, or null if there is none.
   */
  activeProject: string | null;
  onSelectProject: (id: string) => void;
  onDrop: (drop: Drop) => void;
  groupMenu: (group: Group) => MenuItem[];
}

export function ProjectTree(props: ProjectTreeProps) {
  const { groups } = props.all;
  const expansion = useFolderExpansion();
  // Gets the id of the dragged item and that of the list it would land in. If group A contains
  // group B, A is refused in the lists of both A and B, but B may be dropped in A. A null target
  // is the top level, which accepts everything.
  const canDrop = (id: string, list: string) => {
    const target = groupOfList(list);
    // A group can't be moved into itself or its subgroups. A project can go anywhere, because its id is never a group's
    // id.
    return target === null || !withSubgroups(id, groups).has(target);
  };
  return (
    <DragArea onDrop={props.onDrop} canDrop={canDrop}>
      <TreeLevel {...props} expansion={expansion} parent={null} name="Top level" depth={0} />
    </DragArea>
  );
}

interface TreeLevelProps extends ProjectTreeProps {
  expansion: FolderExpansion;
  /**
   * The id of the group whose contents this level shows, or null for the top level.
   */
  parent: string | null;
  /**
   * Labels both lists of the level.
   */
  name: string;
  /**
   * Starts at 0 and grows by one with each group around the level. It affects only the
   * indentation.
   */
  depth: number;
}

function TreeLevel(props: TreeLevelProps) {
  const { all, expansion, parent, name, depth, notesOf, activeProject } = props;
  // Holds only the direct children of the parent. What lies deeper is picked by the nested
  // TreeLevel from the same full lists.
  const { groups, projects } = levelOf(parent, all);
  // The minimum height leaves an empty list some area to drop on.
  const listClass = "flex min-h-1 flex-col rounded-control data-over:bg-accent-soft";
  // Writes the whole record, so the other groups have to be copied along. A group without an entry
  // counts as closed: its first toggle compares undefined with true and stores true.
  const toggle = (group: string) =>
    writeFolderExpansion({ ...expansion, [group]: expansion[group] !== true });
  return (
    <>
      <DragList id={listIdOf("groups", parent)} kind="group" label={name} className={listClass}>
        {groups.map((group) => {
          // A closed group doesn't mount its contents, so its lists are no drop targets until it
          // is opened.
          const isOpen = expansion[group.id] === true;
          // The contents stand next to the DragItem and not in it, so that the draggable item is
          // the group's own row.
          return (
            <div key={group.id}>
              <DragItem id={group.id} label={group.name}>
                <MenuRow menuLabel="Group actions" items={props.groupMenu(group)} opensOnRightClick>
                  <GroupButton
                    name={group.name}
                    depth={depth}
                    isOpen={isOpen}
                    onToggle={() => toggle(group.id)}
                  />
                </MenuRow>
              </DragItem>
              {isOpen && (
                <div className="relative">
                  <TreeLevel {...props} parent={group.id} name={group.name} depth={depth + 1} />
                  <GuideLine depth={depth} />
                </div>
              )}
            </div>
          );
        })}
      </DragList>
      <DragList id={listIdOf("projects", parent)} kind="project" label={name} className={listClass}>
        {projects.map((project) => (
          <DragItem key={project.id} id={project.id} label={project.name}>
            <TreeProject
              project={project}
              notes={notesOf(project)}
              depth={depth}
              isActive={project.id === activeProject}
              onSelect={() => props.onSelectProject(project.id)}
            />
          </DragItem>
        ))}
        {parent !== null && groups.length + projects.length === 0 && (
          <p style={indent(depth, PROJECT_INDENT_REM)} className="flex h-8 items-center text-faint">
            Empty group
          </p>
        )}
      </DragList>
    </>
  );
}

/**
 * Added once per level, for groups, projects and guide lines alike, so they stay aligned at any
 * depth.
 */
const LEVEL_INDENT_REM = 0.75;
const GROUP_INDENT_REM = 0.25;
/** Projects in a group are indented a little more than its subgroups. */
const PROJECT_INDENT_REM = GROUP_INDENT_REM + 0.875;
/** Projects at the top level are indented like groups. Otherwise they would seem to be in the last group. */
const TOP_PROJECT_INDENT_REM = 0.5;

/**
 * For a project at depth 2, start is 0.25 + 0.875 = 1.125, and two levels add 1.5, which gives
 * 2.625rem. A group at the same depth starts at 0.25 and gets 1.75rem.
 */
function indent(depth: number, start: number) {
  return { paddingLeft: `${start + depth * LEVEL_INDENT_REM}rem` };
}

/** A line from a group's chevron down along everything in the group. */
function GuideLine({ depth }: { depth: number }) {
  // The depth is that of the group itself, not of its contents. At depth 1 the line is at 0.25 +
  // 0.5 + 0.75 = 1.5rem, which is 0.5rem to the right of where the content of the group's button
  // starts.
  const left = `${GROUP_INDENT_REM + 0.5 + depth * LEVEL_INDENT_REM}rem`;
  return (
    <span
      aria-hidden="true"
      style={{ left }}
      className="pointer-events-none absolute inset-y-0 w-px bg-hairline"
    />
  );
}

interface GroupButtonProps {
  name: string;
  depth: number;
  isOpen: boolean;
  onToggle: () => void;
}

/**
 * The indent is padding inside the full-width button, so the empty space to the left of a nested
 * group can be clicked and is tinted too.
 */
function GroupButton({ name, depth, isOpen, onToggle }: GroupButtonProps) {
  const hint = useDragHint();
  return (
    <button
      type="button"
      data-drag-grip=""
      aria-expanded={isOpen}
      aria-describedby={hint}
      onClick={onToggle}
      style={indent(depth, GROUP_INDENT_REM)}
      className="focus-inset flex h-8 w-full items-center gap-1.5 rounded-control pr-2.5 text-left transition-colors group-hover/row:bg-surface-2 group-hover/row:pr-8 group-data-open/row:bg-surface-2 group-data-open/row:pr-8 group-has-focus-visible/row:pr-8"
    >
      <span className="flex items-center text-muted">
        <ChevronIcon isOpen={isOpen} />
        <FolderIcon />
      </span>
      <span title={name} className="min-w-0 flex-1 truncate">
        {name}
      </span>
    </button>
  );
}

interface TreeProjectProps {
  project: Project;
  notes: ProjectNotes;
  depth: number;
  isActive: boolean;
  onSelect: () => void;
}

/**
 * Unlike a group, a project in the tree has no MenuRow around it. Its hover style is therefore on
 * the button itself, and no space is kept for a menu button. At depth 1 its padding is 1.125 +
 * 0.75 = 1.875rem.
 */
function TreeProject({ project, notes, depth, isActive, onSelect }: TreeProjectProps) {
  const hint = useDragHint();
  return (
    <button
      type="button"
      data-drag-grip=""
      aria-describedby={hint}
      aria-current={isActive ? "true" : undefined}
      onClick={onSelect}
      style={indent(depth, depth === 0 ? TOP_PROJECT_INDENT_REM : PROJECT_INDENT_REM)}
      className={classNames(
        "focus-inset relative flex min-h-8 w-full flex-col justify-center gap-1 rounded-control py-1.5 pr-2.5 text-left transition-colors",
        isActive ? "bg-accent-soft" : "hover:bg-surface-2",
      )}
    >
      <WorkStripe notes={notes} />
      <span className="flex w-full items-center gap-2">
        <span
          title={project.name}
          className={classNames("min-w-0 flex-1 truncate", isActive && "font-medium")}
        >
          {project.name}
        </span>
        {notes.needsInput && <NeedsInput />}
        {project.cloudSynced && <CloudMark isMine={notes.isMine} />}
      </span>
      {notes.inProgress + notes.review > 0 && (
        <span className="flex w-full items-center gap-1">
          <WorkBadges notes={notes} isActive={isActive} />
        </span>
      )}
    </button>
  );
}
