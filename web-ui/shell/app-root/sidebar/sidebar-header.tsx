/*
 * Draws the sidebar's top bar, which leads home, switches between the tree and the flat view, and
 * collapses the sidebar. It holds no state: the parent passes `isTree`, and clicks go straight to
 * the parent's callbacks. The title and icon of the view button show where a click leads, not the
 * current view, so the tree view offers "Switch to flat view".
 */
import { navigationMark } from "../main-area.js";
import { FlatViewIcon, HomeIcon, TreeViewIcon } from "./sidebar-icons.js";

interface SidebarHeaderProps {
  isTree: boolean;
  onToggleView: () => void;
  onHome: () => void;
  /**
   * Only the tooltip. The button's accessible name is the fixed "Collapse sidebar".
   */
  collapseTitle: string;
  onCollapse: () => void;
}

/**
 * Sets a height but no width. The buttons that use it add `w-7` to become square.
 */
const buttonClass =
  "flex h-7 shrink-0 items-center justify-center rounded-control text-muted transition-colors hover:bg-surface-2 hover:text-ink";

/** Must have the same height as the bar next to it, because their lower borders form one line. */
export function SidebarHeader(props: SidebarHeaderProps) {
  return (
    <header className="flex h-10 shrink-0 items-center gap-0.5 border-b border-hairline px-2">
      <button
        {...navigationMark}
        type="button"
        data-help="sidebar"
        title="Back to All Projects (cross-project inbox)"
        aria-label="Back to All Projects"
        onClick={props.onHome}
        className="flex h-7 min-w-0 flex-1 items-center gap-2 rounded-control px-2 font-semibold transition-colors hover:bg-surface-2"
      >
        <HomeIcon className="text-muted" />
        Plenara
      </button>
      <button
        type="button"
        title={props.isTree ? "Switch to flat view" : "Switch to tree view"}
        aria-label="Toggle sidebar view"
        onClick={props.onToggleView}
        className={`${buttonClass} w-7`}
      >
        {props.isTree ? <FlatViewIcon /> : <TreeViewIcon />}
      </button>
      <button
        type="button"
        data-fold=""
        title={props.collapseTitle}
        aria-label="Collapse sidebar"
        onClick={props.onCollapse}
        className={`${buttonClass} w-7 text-title`}
      >
        ‹‹
      </button>
    </header>
  );
}
