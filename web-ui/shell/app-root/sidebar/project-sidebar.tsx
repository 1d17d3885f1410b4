import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { topmostModal } from "../../../kit/layer.js";
import { interfaceScale } from "../../interface-scale.js";
import { commandKey } from "../../machine-texts.js";
import { readStored, writeStored } from "../../stored.js";
import type { ProjectSidebarProps } from "../frame.js";
import { ExpandedSidebar } from "./expanded-sidebar.js";
import { useProjectLists } from "./sidebar-data.js";
import { useSidebarView } from "./sidebar-view.js";

const COLLAPSED_KEY = "vintrel:sidebarCollapsed";

/** A window of less leaves the board no room beside the sidebar. */
const MIN_WINDOW_PX = 640;

const SHORTCUT = `(${commandKey()}+\\)`;

/** The projects in their groups, or a narrow strip in their place. */
export function ProjectSidebar(props: ProjectSidebarProps) {
  const [isCollapsed, toggle, root] = useCollapse();
  const lists = useProjectLists();
  // What is searched for and where the user is outlive the fold.
  const view = useSidebarView();
  if (!isCollapsed) {
    return (
      <nav
        ref={root}
        aria-label="Projects"
        // Narrower in a small window, where the board needs the room more.
        className="@container flex w-[clamp(13.5rem,30vw,16rem)] shrink-0 flex-col overflow-y-auto border-r border-hairline bg-surface-1"
      >
        <ExpandedSidebar
          {...props}
          lists={lists}
          view={view}
          collapseTitle={`Collapse sidebar ${SHORTCUT}`}
          onCollapse={toggle}
        />
      </nav>
    );
  }
  const count = lists.all.projects.length;
  return (
    <nav
      ref={root}
      aria-label="Projects"
      className="flex w-10 shrink-0 flex-col items-center gap-1 border-r border-hairline bg-surface-1 py-1.5"
    >
      <button
        type="button"
        data-fold=""
        title={`Expand sidebar ${SHORTCUT}`}
        aria-label="Expand sidebar"
        onClick={toggle}
        className="size-7 rounded-control text-title text-muted transition-colors hover:bg-surface-2 hover:text-ink"
      >
        ››
      </button>
      {count > 0 && (
        <button
          type="button"
          title={`${count} projects — click to expand`}
          onClick={toggle}
          className="digits h-6 min-w-7 rounded-control px-1 text-label text-muted transition-colors hover:bg-surface-2 hover:text-ink"
        >
          {count}
        </button>
      )}
    </nav>
  );
}

function useCollapse() {
  const [isCollapsed, setCollapsed] = useState(
    () => readStored(COLLAPSED_KEY) === "1" || window.innerWidth < MIN_WINDOW_PX * interfaceScale(),
  );
  const root = useRef<HTMLElement>(null);
  const heldFocus = useRef(false);

  const toggle = () => {
    heldFocus.current = root.current?.contains(document.activeElement) ?? false;
    setCollapsed(!isCollapsed);
    writeStored(COLLAPSED_KEY, isCollapsed ? "0" : "1");
  };

  // What had the focus is gone; from here the user can go back.
  useLayoutEffect(() => {
    if (heldFocus.current) root.current?.querySelector<HTMLElement>("[data-fold]")?.focus();
    heldFocus.current = false;
  });

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // Ctrl with Alt is AltGr on Windows, which types a backslash on some keyboards.
      const isShortcut = event.key === "\\" && (event.ctrlKey || event.metaKey) && !event.altKey;
      if (!isShortcut || event.defaultPrevented || topmostModal()) return;
      event.preventDefault();
      toggle();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  });
  return [isCollapsed, toggle, root] as const;
}
