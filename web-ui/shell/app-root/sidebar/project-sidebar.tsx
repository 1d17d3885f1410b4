import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { counted } from "../../../kit/counted.js";
import { focusMain } from "../../../kit/focus-free.js";
import { topmostModal } from "../../../kit/layer.js";
import { interfaceScale } from "../../interface-scale.js";
import { commandKey } from "../../machine-texts.js";
import { readStored, writeStored } from "../../stored.js";
import type { ProjectSidebarProps } from "../frame.js";
import { ExpandedSidebar } from "./expanded-sidebar.js";
import { useProjectLists } from "./sidebar-data.js";
import { useSidebarView } from "./sidebar-view.js";

const COLLAPSED_KEY = "vintrel:sidebarCollapsed";

/** In a narrower window, the sidebar is collapsed, because the board has no room next to it. */
const MIN_WINDOW_PX = 768;

const SHORTCUT = `(${commandKey()}+\\)`;

/** Shows the projects in their groups, or a narrow strip if collapsed. */
export function ProjectSidebar(props: ProjectSidebarProps) {
  const { isCollapsed, toggle, makeRoom, root } = useCollapse();
  const lists = useProjectLists();
  // Kept in this component, so that the search text and the open group survive a collapse.
  const view = useSidebarView();
  if (!isCollapsed) {
    return (
      <nav
        ref={root}
        aria-label="Projects"
        // Takes less width in a narrow window, where the board needs the space more.
        className="@container flex w-[clamp(13.5rem,30vw,16rem)] shrink-0 flex-col overflow-y-auto border-r border-hairline bg-surface-1"
      >
        <ExpandedSidebar
          {...props}
          onSelectProject={(project) => {
            props.onSelectProject(project);
            makeRoom();
            // Focus the main area. If a terminal opens with the project, the terminal then takes the focus.
            focusMain();
          }}
          onNavigateToTask={(project, taskId) => {
            props.onNavigateToTask(project, taskId);
            makeRoom();
          }}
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
          title={`${counted(count, "project")} — click to expand`}
          onClick={toggle}
          className="digits h-6 min-w-7 rounded-control px-1 text-label text-muted transition-colors hover:bg-surface-2 hover:text-ink"
        >
          {count}
        </button>
      )}
    </nav>
  );
}

const isWindowNarrow = () => window.innerWidth < MIN_WINDOW_PX * interfaceScale();
const wasCollapsed = () => readStored(COLLAPSED_KEY) === "1" || isWindowNarrow();

/**
 * Returns whether the sidebar is collapsed, and functions to change that. Stores only what the user chose, so a sidebar
 * that was collapsed by a narrow window opens again in a wide one.
 */
function useCollapse() {
  const [isCollapsed, setCollapsed] = useState(wasCollapsed);
  const root = useRef<HTMLElement>(null);
  const heldFocus = useRef(false);

  const toggle = () => {
    heldFocus.current = root.current?.contains(document.activeElement) ?? false;
    setCollapsed(!isCollapsed);
    writeStored(COLLAPSED_KEY, isCollapsed ? "0" : "1");
  };

  useEffect(() => {
    let wasNarrow = isWindowNarrow();
    const onResize = () => {
      if (isWindowNarrow() === wasNarrow) return;
      wasNarrow = !wasNarrow;
      setCollapsed(wasCollapsed());
    };
    window.addEventListener("resize", onResize);
    return () => window.removeEventListener("resize", onResize);
  }, []);

  // The focused button is gone after toggling, so focus the one that reverses it.
  useLayoutEffect(() => {
    if (heldFocus.current) root.current?.querySelector<HTMLElement>("[data-fold]")?.focus();
    heldFocus.current = false;
  });

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // Ignore keys with Alt, because on Windows, Ctrl+Alt is AltGr, which types a backslash on some keyboards.
      const isShortcut = event.key === "\\" && (event.ctrlKey || event.metaKey) && !event.altKey;
      if (!isShortcut || event.defaultPrevented || topmostModal()) return;
      event.preventDefault();
      toggle();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  });
  /** Collapses the sidebar after the user chose something in a narrow window, because the board needs the space. */
  const makeRoom = () => {
    if (isWindowNarrow()) setCollapsed(true);
  };
  return { isCollapsed, toggle, makeRoom, root };
}
