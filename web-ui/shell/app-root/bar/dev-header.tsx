import type { DevHeaderProps } from "../frame.js";
import { SettingsDialog } from "../screens.js";
import { useAttentionCounts } from "./attention-counts.js";
import { TopNav } from "./top-nav.js";

export function DevHeader(props: DevHeaderProps) {
  const { slug, settingsOpen, settingsInitialTab, onOpenSettings, onCloseSettings } = props;
  return (
    <>
      <header className="flex h-10 shrink-0 items-center gap-2 border-b border-hairline bg-surface-1 px-3">
        <TopNav
          mode="dev"
          counts={useAttentionCounts()}
          slug={slug}
          onMode={(mode) => {
            if (mode === "coworker") props.onSwitchToCoworker();
            else if (mode === "focus") props.onSwitchToFocus();
            else if (mode === "lab") props.onSwitchToLab();
            else if (mode === "studio") props.onSwitchToStudio();
            else if (mode === "sites") props.onSwitchToSites();
            else if (mode === "dev") props.onSwitchToVoxbury();
            else props.onSwitchToPage(mode);
          }}
          onOpenInbox={props.onOpenInbox}
          onOpenSuggestions={props.onOpenSuggestions}
          onOpenAdmin={props.onOpenAdmin}
          onOpenSettings={() => onOpenSettings()}
        />
      </header>
      {settingsOpen && <SettingsDialog initialTab={settingsInitialTab} onClose={onCloseSettings} />}
    </>
  );
}
