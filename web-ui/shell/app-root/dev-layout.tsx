import { memo, useCallback } from "react";
import { rpc } from "../../kit/rpc.js";
import { NoticeStack } from "../cards/notice-stack.js";
import { ContextWarning } from "../sessions/context-warning.js";
import { AreaView } from "./area-view.js";
import { DevHeader } from "./bar/dev-header.js";
import { MainArea } from "./main-area.js";
import type { Navigation } from "./navigation/navigation.js";
import type { Navigator } from "./navigation/navigator.js";
import type { ProjectData } from "./project-data.js";
import { ProjectElsewhere } from "./project-elsewhere.js";
import { ProjectView } from "./project-view.js";
import type { ScreenNames } from "./screen-names.js";
import { ProjectSetupWizard } from "./screens.js";
import { ProjectSidebar } from "./sidebar/project-sidebar.js";

/** Memoized, because `DevLayout` renders every few seconds, when the sessions of the active project change. */
const Sidebar = memo(ProjectSidebar);
const Header = memo(DevHeader);

interface DevLayoutProps {
  at: Navigation;
  names: ScreenNames;
  go: Navigator;
  data: ProjectData;
  canOpenAdmin: boolean;
}

/** Shows the projects in the sidebar, and next to it the active project or a screen for all projects. */
export function DevLayout({ at, names, go, data, canOpenAdmin }: DevLayoutProps) {
  const { card, area } = at;
  const projects = rpc.project.list.useQuery().data;
  const isElsewhere = at.project !== null && projects?.every(({ id }) => id !== at.project) === true;
  const project = isElsewhere ? null : at.project;
  const onSelectProject = useSelectProject(go);
  return (
    <div className="flex h-dvh">
      {area !== "inbox" && (
        <Sidebar
          activeProject={project}
          activeTaskId={card ?? (at.isTerminalOpen ? at.activeTerminal : null)}
          onSelectProject={onSelectProject}
          onAddProject={go.openWizard}
          onShowGlobalInbox={go.showAllProjects}
          onNavigateToTask={go.showTerminalOf}
        />
      )}
      <div className="flex min-w-0 flex-1 flex-col">
        <NoticeStack>
          <Header
            slug={project}
            area={project === null && !isElsewhere ? area : null}
            isHome={project !== null || area === "tasks"}
            settingsOpen={at.settings !== null}
            settingsInitialTab={at.settings?.tab}
            onOpenSettings={go.openSettings}
            onCloseSettings={go.closeSettings}
            onOpenTask={go.showOnBoard}
            onSwitchToVoxbury={go.switchToVoxbury}
            onSwitchToCoworker={go.switchToCoworker}
            onSwitchToFocus={go.switchToFocus}
            onSwitchToLab={go.switchToLab}
            onSwitchToStudio={go.switchToStudio}
            onSwitchToSites={go.switchToSites}
            onSwitchToPage={go.switchToPage}
            onOpenSuggestions={go.openSuggestions}
            onOpenInbox={go.openInbox}
            onOpenAdmin={canOpenAdmin ? go.openAdmin : undefined}
          />
          <MainArea names={names}>
            {isElsewhere && at.project !== null ? (
              <ProjectElsewhere slug={at.project} onLeave={go.showAllProjects} />
            ) : project === null ? (
              <AreaView area={area} go={go} canOpenAdmin={canOpenAdmin} pendingCount={data.pendingCount} />
            ) : (
              <ProjectView at={at} go={go} project={project} data={data} />
            )}
          </MainArea>
        </NoticeStack>
      </div>
      {at.isWizardOpen && (
        <ProjectSetupWizard
          onClose={go.closeWizard}
          onDone={(id) => go.awaitProject(id, false)}
          onOpenScope={(id) => go.awaitProject(id, true)}
        />
      )}
      {project !== null && <ContextWarning slug={project} sessionMap={data.sessionMap} cards={data.cards} />}
    </div>
  );
}

/**
 * Returns a function that selects another project. If a card is open, the function opens a card of the new project
 * whose agent is running or waits for a review. It opens none if the sessions of that project aren't loaded yet.
 */
function useSelectProject(go: Navigator): (project: string) => void {
  const cache = rpc.useUtils();
  return useCallback(
    (project) => {
      const sessions = Object.values(cache.session.list.getData({ slug: project }) ?? {});
      const working = sessions.find(({ state }) => state === "running" || state === "review");
      go.selectProject(project, working?.taskId ?? null);
    },
    [cache, go],
  );
}
