import { skipToken } from "@tanstack/react-query";
import { rpc } from "../../../kit/rpc.js";
import { HelpModeToggle } from "../../../settings/help-mode.js";
import type { AppMode } from "../../app-modes.js";
import type { DevHeaderProps } from "../frame.js";
import { SettingsDialog } from "../screens.js";
import { useAttentionCounts } from "./attention-counts.js";
import { DependencyBanner } from "./dependency-banner.js";
import { NavBarCustomizer } from "./nav-bar-customizer.js";
import { ProjectFolder } from "./project-folder.js";
import { TopNav } from "./top-nav.js";
import { UsageMeter } from "./usage-meter.js";
import { useFirstRun } from "./use-first-run.js";

export function DevHeader(props: DevHeaderProps) {
  const { slug, settingsOpen, settingsInitialTab, onOpenSettings, onCloseSettings, onOpenAdmin } = props;
  const isPlatform = useFirstRun(props.isHome, () => {
    // If the user has opened the settings in the meantime, don't switch to another tab.
    if (!settingsOpen) onOpenSettings("gettingStarted");
  });
  const project = rpc.project.get.useQuery(slug === null ? skipToken : { slug }).data;
  const switchMode = (mode: AppMode) => {
    switch (mode) {
      case "dev":
        return props.onSwitchToVoxbury();
      case "coworker":
        return props.onSwitchToCoworker();
      case "focus":
        return props.onSwitchToFocus();
      case "lab":
        return props.onSwitchToLab();
      case "studio":
        return props.onSwitchToStudio();
      case "sites":
        return props.onSwitchToSites();
      default:
        return props.onSwitchToPage(mode);
    }
  };
  return (
    <>
      {isPlatform && <DependencyBanner />}
      <header className="group/bar @container flex h-10 shrink-0 items-center gap-2 border-b border-hairline bg-surface-1 pr-3 pl-4">
        {slug !== null && project && (
          <ProjectFolder key={slug} slug={slug} repoPath={project.repoPath} onOpenTask={props.onOpenTask} />
        )}
        <UsageMeter />
        <TopNav
          mode="dev"
          area={props.area}
          counts={useAttentionCounts()}
          slug={slug}
          onMode={switchMode}
          onOpenInbox={props.onOpenInbox}
          onOpenSuggestions={props.onOpenSuggestions}
          onOpenAdmin={onOpenAdmin}
          onOpenSettings={() => onOpenSettings()}
        />
        <HelpModeToggle />
        <NavBarCustomizer canOpenAdmin={onOpenAdmin !== undefined} />
      </header>
      {settingsOpen && <SettingsDialog initialTab={settingsInitialTab} onClose={onCloseSettings} />}
    </>
  );
}
