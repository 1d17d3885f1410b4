import type { ReactNode, RefObject } from "react";
import { promptDialog } from "../../kit/dialog-queue.js";
import { rpc, server } from "../../kit/rpc.js";
import { openDocumentation } from "../../shell/documentation.js";
import { useBoard } from "../board-context.js";
import type { OpenDialog } from "../board-dialogs.js";
import type { Project } from "../board-records.js";
import { ProjectStatsButton } from "../project/project-stats.js";
import { BoardSearch } from "./board-search.js";
import { OwnerMenu } from "./owner-menu.js";
import { TaskMenu } from "./task-menu.js";
import { ToolButton } from "./tool-button.js";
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
  /** Each button is there only with what it calls. */
  onOpenSettings?: (() => void) | undefined;
  onToggleMemory?: (() => void) | undefined;
  onToggleScope?: (() => void) | undefined;
  onToggleGit?: (() => void) | undefined;
  memoryReview?: ReactNode;
}

export function BoardToolbar(props: BoardToolbarProps) {
  const { project, owners, search, searchField, onSearch, onOpen } = props;
  const { onOpenSettings, onToggleMemory, onToggleScope, onToggleGit } = props;
  const { slug } = useBoard();
  const cache = rpc.useUtils();
  const addColumn = async () => {
    await promptDialog("Column name:", {
      title: "Add column",
      confirmLabel: "Add",
      tryAnswer: (title) => server.board.addColumn.mutate({ slug, title, position: props.columnCount }),
    });
    await cache.board.getColumns.invalidate({ slug });
  };
  return (
    <div className="@container/toolbar shrink-0">
      <div
        role="toolbar"
        aria-label="Board"
        className="flex min-h-12 flex-wrap items-center justify-between gap-x-4 gap-y-2 px-4 py-2"
      >
        <div className="flex items-center gap-1">
          <TaskMenu onOpen={onOpen} />
          <span className="w-1" />
          <ToolButton isPlain icon="columns" label="+ Column" onClick={() => void addColumn()} />
          <ToolButton
            icon="play"
            label="Run Project"
            title="Start this project's dev server and open it"
            onClick={props.onRunProject}
          />
          <ProjectStatsButton
            slug={slug}
            projectName={project?.name ?? slug}
            cloudSynced={project?.cloudSynced ?? false}
          />
          {onOpenSettings && (
            <ToolButton
              icon="gear"
              label="Settings"
              title="Project settings (task sources, Teamwork)"
              onClick={onOpenSettings}
            />
          )}
        </div>
        <div className="flex min-w-0 flex-1 items-center justify-center gap-2 @max-[50rem]/toolbar:order-last @max-[50rem]/toolbar:basis-full">
          <OwnerMenu owners={owners} />
          <BoardSearch field={searchField} value={search} onChange={onSearch} />
        </div>
        <div className="flex items-center gap-1">
          {props.memoryReview}
          {onToggleMemory && <ToolButton isPlain icon="layers" label="Memory" onClick={onToggleMemory} />}
          {onToggleScope && <ToolButton isPlain icon="clipboard" label="Scope" onClick={onToggleScope} />}
          {onToggleGit && <ToolButton isPlain icon="branch" label="Git" onClick={onToggleGit} />}
          <ToolButton isPlain icon="file" label="CLAUDE.md" onClick={() => onOpen({ kind: "claude-md" })} />
          <ToolButton
            isPlain
            icon="help"
            label="Help"
            title="How to use the board"
            onClick={() => openDocumentation("board")}
          />
        </div>
      </div>
    </div>
  );
}
