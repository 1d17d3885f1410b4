import { createContext, type ReactNode, useContext, useEffect, useRef, useState } from "react";
import { classNames } from "../kit/class-names.js";
import { useLayer } from "../kit/layer.js";
import { readStored, writeStored } from "../shell/stored.js";

/** What a rail needs to know about the screen that contains it. */
export interface RailSurroundings {
  /** Whether the screen is too narrow for open rails. They are collapsed then, and an opened one covers the middle. */
  isNarrow: boolean;
  /** Identifies what the middle shows. When this changes, a rail that covers the middle closes. */
  screenKey: string;
}

export const RailContext = createContext<RailSurroundings>({ isNarrow: false, screenKey: "" });

export interface SideRailProps {
  side: "left" | "right";
  /** Where the browser stores whether the user has collapsed the rail. */
  storageKey: string;
  title: string;
  icon: ReactNode;
  /** Shown below the icon while the rail is collapsed. */
  badge?: ReactNode;
  /** A CSS length. */
  expandedWidth?: string;
  dataHelp?: string;
  children: ReactNode;
}

/** A column next to the middle that the user can collapse. It stays that way after a reload. */
export function SideRail(props: SideRailProps) {
  const { side, storageKey, title, icon, badge, expandedWidth = "16rem", dataHelp, children } = props;
  const { isNarrow, screenKey } = useContext(RailContext);
  const [isCollapsed, setCollapsed] = useState(() => readStored(storageKey) === "1");
  const [openedAt, setOpenedAt] = useState<string | null>(null);
  const rail = useRef<HTMLElement>(null);
  const isOver = isNarrow && openedAt === screenKey;
  const isExpanded = isNarrow ? isOver : !isCollapsed;
  /**
   * Once the rail has been opened, its content stays mounted, so that collapsing it loses nothing that was typed or
   * chosen.
   */
  const [wasExpanded, noteExpanded] = useState(isExpanded);
  if (isExpanded && !wasExpanded) noteExpanded(true);

  useEffect(() => writeStored(storageKey, isCollapsed ? "1" : "0"), [storageKey, isCollapsed]);
  const close = () => setOpenedAt(null);
  useLayer({ isOpen: isOver, element: rail, isPartOfScreen: true, onEscape: close, onPressOutside: close });

  const toggle = () => {
    if (isNarrow) setOpenedAt(isOver ? null : screenKey);
    else setCollapsed(!isCollapsed);
  };
  const isLeft = side === "left";
  const label = `${isExpanded ? "Collapse" : "Expand"} ${title}`;
  return (
    <aside
      ref={rail}
      aria-label={title}
      data-help={dataHelp}
      style={{ width: isExpanded && !isOver ? expandedWidth : "2.75rem" }}
      className="relative shrink-0"
    >
      <div
        style={{ width: isExpanded ? `min(${expandedWidth}, 100vw - 2.75rem)` : "2.75rem" }}
        className={classNames(
          "flex h-full flex-col border-hairline bg-surface-1",
          isLeft ? "border-r" : "border-l",
          isOver && "absolute inset-y-0 z-20 shadow-float",
          isOver && (isLeft ? "left-0" : "right-0"),
        )}
      >
        <header
          className={classNames("flex h-10 shrink-0 items-center gap-2", isExpanded ? "px-3" : "px-1.5")}
        >
          {isExpanded && (
            <>
              <span className="inline-flex text-muted">{icon}</span>
              <h2 className="min-w-0 flex-1 truncate text-label font-semibold tracking-wide text-muted uppercase">
                {title}
              </h2>
            </>
          )}
          {/* Must be the same button in both states, otherwise it would lose the focus when the user presses it. */}
          <button
            key="toggle"
            type="button"
            title={isExpanded ? label : title}
            aria-label={label}
            aria-expanded={isExpanded}
            onClick={toggle}
            className={classNames(
              "relative flex shrink-0 items-center justify-center rounded-control text-muted transition-colors hover:bg-surface-2 hover:text-ink",
              isExpanded ? "-mr-1 size-7" : "size-8",
            )}
          >
            {isExpanded ? (isLeft ? "‹" : "›") : icon}
            {!isExpanded && <span className="absolute top-full">{badge}</span>}
          </button>
        </header>
        {wasExpanded && (
          <div
            hidden={!isExpanded}
            className="scroll-edges @container min-h-0 flex-1 overflow-x-hidden overflow-y-auto px-3 pt-1 pb-4"
          >
            {children}
          </div>
        )}
      </div>
    </aside>
  );
}
