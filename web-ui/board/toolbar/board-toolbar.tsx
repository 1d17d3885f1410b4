/*
 * Assembles the toolbar of the board: task menu, owner filter, search and two groups of tools.
 * Which tools appear depends on the project's files, on admin rights and on the callbacks the
 * parent passes. Adding a column, the statistics dialog and the help are handled here, while the
 * other tools call back to the parent.
 */
import { type ReactNode, type RefObject, useState } from "react";
import { promptDialog } from "../../kit/dialog-queue.js";
import { rpc, server } from "../../kit/rpc.js";
import { isBrowseOnly } from "../../shell/cards/browse-only.js";
import { useWhoami } from "../../shell/cloud-user.js";
import { openDocumentation } from "../../shell/documentation.js";
import { useBoard } from "../board-context.js";
import type { OpenDialog } from "../board-dialogs.js";
import type { Project } from "../board-records.js";
import { ProjectStatsDialog } from "../project/project-stats.js";
import { BoardSearch } from "./board-search.js";
import { OwnerMenu } from "./owner-menu.js";
import { TaskMenu } from "./task-menu.js";
import { type Tool, ToolRows } from "./tool-row.js";
import type { BoardOwners } from "./use-owner-filter.js";

interface BoardToolbarProps {
  project: Project | undefined;
  columnCount: number;
  owners: BoardOwners;
  search: string;
  searchField: RefObject<HTMLInputElement | null>;
  onSearch: (text: string) => void;
  onOpen: (dialog: OpenDialog) => void;
  onRunProject: () => void;
  /** Each of these buttons is only shown if its callback is given. */
  onOpenSettings?: (() => void) | undefined;
  onToggleMemory?: (() => void) | undefined;
  onToggleScope?: (() => void) | undefined;
  onToggleGit?: (() => void) | undefined;
  /**
   * Not a button but ready content, placed at the end of the tool rows.
   */
  memoryReview?: ReactNode;
}

export function BoardToolbar(props: BoardToolbarProps) {
  const { project, owners, search, searchField, onSearch, onOpen } = props;
  const { onOpenSettings, onToggleMemory, onToggleScope, onToggleGit } = props;
  const { slug } = useBoard();
  const cache = rpc.useUtils();
  // Asks for the name and sends the request from within the prompt, through tryAnswer. The column
  // count serves as the position, so on a board with 4 columns the new one gets position 4.
  const addColumn = async () => {
    await promptDialog("Column name:", {
      title: "Add column",
      confirmLabel: "Add",
      tryAnswer: (title) => server.board.addColumn.mutate({ slug, title, position: props.columnCount }),
    });
    // Makes the cached columns of this board stale, so that they are read again and the new one
    // appears.
    await cache.board.getColumns.invalidate({ slug });
  };
  // The dialog is mounted only while this is true. It works without a loaded project too, by using
  // the slug as the name.
  const [areStatsOpen, setStatsOpen] = useState(false);
  // As long as the user's data hasn't arrived this is false, so the button for the statistics is
  // missing at first rather than shown and withdrawn.
  const isAdmin = useWhoami().data?.isAdmin === true;
  // Grows by the conditions below: a user without admin rights, in a project with files and with
  // onOpenSettings given, gets + Column, Run Project and Settings.
  const left: Tool[] = [{ label: "+ Column", onPress: () => void addColumn() }];
  // Without the project's files, these tools would say that it has no commits and no CLAUDE.md.
  const hasFiles = !isBrowseOnly(project);
  if (hasFiles) {
    const title = "Start this project's dev server and open it";
    left.push({ label: "Run Project", icon: "play", title, onPress: props.onRunProject });
  }
  if (isAdmin) {
    const title = "Work, time, people and git history for this project";
    left.push({ label: "Stats", icon: "list-check", title, onPress: () => setStatsOpen(true) });
  }
  if (onOpenSettings) {
    const title = "Project settings (task sources, Teamwork)";
    left.push({ label: "Settings", icon: "gear", title, onPress: onOpenSettings });
  }
  // Spreading an empty array leaves a tool out without a gap. Git needs both its callback and the
  // project's files, whereas CLAUDE.md needs only the files and Help is unconditional.
  const right: Tool[] = [
    ...(onToggleMemory ? [{ label: "Memory", onPress: onToggleMemory }] : []),
    ...(onToggleScope ? [{ label: "Scope", onPress: onToggleScope }] : []),
    ...(onToggleGit && hasFiles ? [{ label: "Git", onPress: onToggleGit }] : []),
    ...(hasFiles ? [{ label: "CLAUDE.md", onPress: () => onOpen({ kind: "claude-md" }) }] : []),
    { label: "Help", title: "How to use the board", onPress: () => openDocumentation("board") },
  ];
  return (
    <div className="@container/toolbar shrink-0">
      <div
        role="toolbar"
        aria-label="Board"
        className="grid min-h-12 grid-cols-[minmax(min-content,max-content)_minmax(min-content,1fr)] items-center gap-x-3 gap-y-2 px-4 py-2 @min-[72rem]/toolbar:grid-cols-[max-content_minmax(0,1fr)_max-content]"
      >
        <ToolRows
          left={left}
          right={right}
          start={
            <div data-help="board#start-task">
              <TaskMenu onOpen={onOpen} />
            </div>
          }
          middle={
            <>
              <OwnerMenu owners={owners} />
              <BoardSearch field={searchField} value={search} onChange={onSearch} />
            </>
          }
          end={props.memoryReview}
        />
      </div>
      {areStatsOpen && (
        <ProjectStatsDialog
          slug={slug}
          projectName={project?.name ?? slug}
          cloudSynced={project?.cloudSynced ?? false}
          onClose={() => setStatsOpen(false)}
        />
      )}
    </div>
  );
}
