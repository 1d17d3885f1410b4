import { type ReactNode, useState } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon, type IconName } from "../../kit/icon.js";
import { ScreenBoundary } from "../../shell/on-demand.js";
import { ResizeStrip } from "../../shell/resize-strip.js";
import { ChangesPanel, type ChangesPanelProps } from "../changes/changes-panel.js";
import { followFocus } from "../model/follow-focus.js";
import { clampExplorerWidth, MAX_EXPLORER_PX, MIN_EXPLORER_PX } from "../model/layout.js";
import { FileTree, type FileTreeProps } from "./file-tree.js";
import { type AskedSearch, SearchPanel } from "./search/search-panel.js";

export type ExplorerTab = "files" | "changes" | "search";

const tabs: readonly { key: ExplorerTab; label: string; icon: IconName }[] = [
  { key: "files", label: "Files", icon: "folder" },
  { key: "changes", label: "Changes", icon: "branch" },
  { key: "search", label: "Search", icon: "search" },
];

export interface ExplorerSidebarProps extends FileTreeProps, ChangesPanelProps {
  tab: ExplorerTab;
  onTab: (tab: ExplorerTab) => void;
  collapsed: boolean;
  onCollapsed: (isCollapsed: boolean) => void;
  /** The sidebar's width in pixels. */
  width: number;
  onWidth: (width: number) => void;
  askedSearch: AskedSearch | null;
}

const EXPLORER = 'aside[aria-label="Explorer"]';

/** The working folder, next to its editor. The tree and the search keep their state while another tab is open. */
export function ExplorerSidebar(props: ExplorerSidebarProps) {
  const { sessionId, tab, onTab, collapsed, onCollapsed, width, onWidth, onOpenAt } = props;
  const [live, setLive] = useState<number | null>(null);
  const size = live ?? width;
  return (
    <aside
      aria-label="Explorer"
      style={collapsed ? undefined : { width: size }}
      className={classNames(
        "relative flex min-h-0 shrink-0 flex-col border-r border-hairline bg-surface-1",
        collapsed && "w-11",
      )}
    >
      {collapsed ? (
        <div className="flex flex-col items-center gap-0.5 py-1">
          {tabs.map(({ key, label, icon }) => (
            <button
              key={key}
              type="button"
              aria-label={`Open the explorer on ${label}`}
              title={label}
              data-chosen={key === tab || undefined}
              onClick={() =>
                followFocus(() => {
                  onTab(key);
                  onCollapsed(false);
                }, `${EXPLORER} [aria-pressed="true"]`)
              }
              className={classNames(
                "focus-inset flex size-8 items-center justify-center rounded-control transition-colors hover:bg-surface-2 hover:text-ink",
                key === tab ? "text-ink" : "text-muted",
              )}
            >
              <Icon name={icon} />
            </button>
          ))}
        </div>
      ) : (
        <>
          <div className="@container flex h-9 shrink-0 items-center border-b border-hairline px-1">
            {tabs.map(({ key, label }) => (
              <button
                key={key}
                type="button"
                data-active={key === tab}
                aria-pressed={key === tab}
                onClick={() => onTab(key)}
                className={classNames(
                  "focus-inset h-full min-w-0 truncate border-b-2 px-1 text-label transition-colors @min-[12rem]:px-1.5 @min-[12rem]:text-body",
                  key === tab
                    ? "border-accent font-medium text-ink"
                    : "border-transparent text-muted hover:text-ink",
                )}
              >
                {label}
              </button>
            ))}
            <button
              type="button"
              aria-label="Collapse the explorer"
              title="Collapse"
              onClick={() => followFocus(() => onCollapsed(true), `${EXPLORER} [data-chosen]`)}
              className="ml-auto size-7 shrink-0 rounded-control text-title text-muted hover:bg-surface-2 hover:text-ink"
            >
              ‹
            </button>
          </div>
          <ResizeStrip
            edge="right"
            label="Resize the explorer"
            title="Drag to resize"
            size={size}
            min={MIN_EXPLORER_PX}
            max={MAX_EXPLORER_PX}
            onGrow={(pixels) => setLive(clampExplorerWidth(width + pixels))}
            onGrown={(pixels) => {
              setLive(null);
              onWidth(clampExplorerWidth(width + pixels));
            }}
          />
        </>
      )}
      <Panel isShown={!collapsed && tab === "files"}>
        <FileTree {...props} />
      </Panel>
      {!collapsed && tab === "changes" && (
        <Panel isShown>
          <ChangesPanel {...props} />
        </Panel>
      )}
      <Panel isShown={!collapsed && tab === "search"}>
        <SearchPanel sessionId={sessionId} onOpen={onOpenAt} asked={props.askedSearch} />
      </Panel>
    </aside>
  );
}

/** Catches the errors of a panel, so that the editor keeps working. */
function Panel({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  return (
    <div className={isShown ? "flex min-h-0 flex-1 flex-col" : "hidden"}>
      <ScreenBoundary>{children}</ScreenBoundary>
    </div>
  );
}
