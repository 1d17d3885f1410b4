import { useState } from "react";
import { appearLate } from "../../../kit/appear-late.js";
import { Button } from "../../../kit/button.js";
import type { Drop } from "../../../kit/drag/drag-store.js";
import { Spinner } from "../../../kit/loading.js";
import { optionForEnter } from "../../../kit/select-options.js";
import { readFolderExpansion, writeFolderExpansion } from "../../folder-expansion.js";
import { ActiveSessionsPanel } from "../../sessions/active-sessions-panel.js";
import { ClaudeUpgradeBanner } from "../dialogs/claude-upgrade-banner.js";
import type { ProjectSidebarProps } from "../frame.js";
import { ProjectHistoryDialog } from "../screens.js";
import { Breadcrumb } from "./breadcrumb.js";
import { FlatList } from "./flat-list.js";
import { groupOfList, levelOf, matchCountText, moveAfterDrop, pathTo, searchAll } from "./levels.js";
import { ProjectTree } from "./project-tree.js";
import { ReadFailure } from "./read-failure.js";
import { groupMenu, projectMenu, treeGroupMenu } from "./row-menus.js";
import { SearchField } from "./search-field.js";
import { useSidebarChanges } from "./sidebar-changes.js";
import { type ProjectLists, useProjectNotes } from "./sidebar-data.js";
import { SidebarDialogs, type SidebarQuestion } from "./sidebar-dialogs.js";
import { SidebarFooter } from "./sidebar-footer.js";
import { SidebarHeader } from "./sidebar-header.js";
import type { SidebarView } from "./sidebar-view.js";
import { TreeToolbar } from "./tree-toolbar.js";

interface ExpandedSidebarProps extends ProjectSidebarProps {
  lists: ProjectLists;
  view: SidebarView;
  collapseTitle: string;
  onCollapse: () => void;
}

export function ExpandedSidebar(props: ExpandedSidebarProps) {
  const { activeProject, lists, view } = props;
  const { all, failure } = lists;
  const [question, ask] = useState<SidebarQuestion | null>(null);
  const [isHistoryOpen, setHistoryOpen] = useState(false);
  const notesOf = useProjectNotes();
  const changes = useSidebarChanges((id) => {
    // Leave the removed project, otherwise its board would stay open and fail.
    if (id === activeProject) props.onShowGlobalInbox();
  });

  const query = view.search.trim().toLowerCase();
  const isSearch = query !== "";
  const isTree = view.isTree && !isSearch;
  // Show the top level if the open group was deleted in another window.
  const level = all.groups.some(({ id }) => id === view.level) ? view.level : null;
  const shown = isSearch ? searchAll(query, all) : levelOf(level, all);
  const isEmpty = shown.groups.length + shown.projects.length === 0;

  const onDrop = (drop: Drop) => {
    const target = groupOfList(drop.list);
    const { groups, projects } = levelOf(target, all);
    if (drop.kind === "group") {
      const move = moveAfterDrop(groups, target, drop);
      if ("order" in move) changes.orderGroups({ parentId: target, folderIds: move.order });
      else changes.moveGroup({ id: drop.id, newParentId: target, ...move });
    } else {
      const move = moveAfterDrop(projects, target, drop);
      if ("order" in move) changes.orderProjects({ parentFolderId: target, projectIds: move.order });
      else changes.moveProject({ slug: drop.id, folderId: target, ...move });
    }
  };

  const openGroup = (id: string) => {
    // Ends the search and shows the group in its usual position.
    view.setSearch("");
    view.setLevel(id);
    if (view.isTree) unfoldGroups(pathTo(id, all.groups).map((group) => group.id));
  };

  const openMatch = () => {
    const matches = isSearch ? [...shown.groups, ...shown.projects] : [];
    const id = optionForEnter(matches, ({ name }) => name, query)?.id;
    if (id === undefined) return;
    if (shown.groups.some((group) => group.id === id)) openGroup(id);
    else props.onSelectProject(id);
  };

  return (
    <>
      <SidebarHeader
        isTree={view.isTree}
        onToggleView={view.toggleTree}
        onHome={props.onShowGlobalInbox}
        collapseTitle={props.collapseTitle}
        onCollapse={props.onCollapse}
      />
      <SearchField
        value={view.search}
        onChange={view.setSearch}
        onEnter={openMatch}
        result={isSearch && !lists.isLoading ? matchCountText(shown) : null}
      />
      {isTree && (
        <TreeToolbar groups={all.groups} onNewGroup={() => ask({ kind: "new-group", parentId: null })} />
      )}
      {!isTree && !isSearch && level !== null && (
        <Breadcrumb current={level} groups={all.groups} onOpen={view.setLevel} />
      )}
      <div
        data-help="sidebar#projects"
        className="min-h-38 flex-1 basis-0 overflow-y-auto px-2 py-2 [--drag-gap:0.125rem]"
      >
        {failure && <ReadFailure text={failure} onTryAgain={lists.tryAgain} />}
        {isTree && !lists.isLoading ? (
          <ProjectTree
            all={all}
            notesOf={notesOf}
            activeProject={activeProject}
            onSelectProject={props.onSelectProject}
            onDrop={onDrop}
            groupMenu={(group) => treeGroupMenu(group, ask)}
          />
        ) : (
          <FlatList
            shown={shown}
            current={level}
            isSearch={isSearch}
            notesOf={notesOf}
            activeProject={activeProject}
            onSelectProject={props.onSelectProject}
            onOpenGroup={openGroup}
            onDrop={onDrop}
            groupMenu={(group) => groupMenu(group, ask)}
            projectMenu={(project) => projectMenu(project, ask, changes)}
          />
        )}
        {isEmpty && !isTree && !failure && (
          <EmptyList isLoading={lists.isLoading && !isSearch} isInGroup={level !== null} />
        )}
      </div>
      <ActiveSessionsPanel activeTaskId={props.activeTaskId} onNavigate={props.onNavigateToTask} />
      <ClaudeUpgradeBanner />
      <div className="shrink-0 p-2">
        <Button
          type="button"
          size="sm"
          data-help="sidebar#add-project"
          className="w-full"
          onClick={props.onAddProject}
        >
          + Project
        </Button>
      </div>
      <SidebarFooter onShowHistory={activeProject === null ? undefined : () => setHistoryOpen(true)} />
      {question && (
        <SidebarDialogs question={question} onClose={() => ask(null)} groups={all.groups} changes={changes} />
      )}
      {isHistoryOpen && activeProject !== null && (
        <ProjectHistoryDialog slug={activeProject} onClose={() => setHistoryOpen(false)} />
      )}
    </>
  );
}

function EmptyList({ isLoading, isInGroup }: { isLoading: boolean; isInGroup: boolean }) {
  if (isLoading) {
    return (
      <p className={`flex items-center gap-2 px-2.5 py-1.5 text-muted ${appearLate}`}>
        <Spinner /> Loading projects…
      </p>
    );
  }
  return (
    <p className="px-2.5 py-1.5 text-muted">{isInGroup ? "Empty group" : "No projects or groups yet"}</p>
  );
}

function unfoldGroups(ids: readonly string[]): void {
  writeFolderExpansion({ ...readFolderExpansion(), ...Object.fromEntries(ids.map((id) => [id, true])) });
}
