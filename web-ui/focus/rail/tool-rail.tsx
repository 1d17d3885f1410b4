/*
 * Draws the rail beside a session, either as a narrow column of icons or as a resizable panel with
 * the icons in a row above its content. The open panel, the order of the icons and the width are
 * React state that starts from storage and is written back when the user changes it. Opening and
 * collapsing both go through openPanel, where an empty key means collapsed. The stored order is
 * fitted to the panels that were passed in before the icons are drawn.
 */
import { useEffect, useLayoutEffect, useState } from "react";
import { classNames } from "../../kit/class-names.js";
import { DragArea } from "../../kit/drag/drag-area.js";
import { DragItem } from "../../kit/drag/drag-item.js";
import { DragList } from "../../kit/drag/drag-list.js";
import { orderAfterDrop } from "../../kit/drag/drag-order.js";
import type { Drop } from "../../kit/drag/drag-store.js";
import { onePress } from "../../kit/one-press.js";
import { ScreenBoundary } from "../../shell/on-demand.js";
import { ResizeStrip } from "../../shell/resize-strip.js";
import { FocusKeeper } from "../model/focus-keeper.js";
import { followFocus } from "../model/follow-focus.js";
import type { RailPanel } from "./rail-panel.js";
import {
  clampRailWidth,
  MAX_RAIL_PX,
  MIN_RAIL_PX,
  railOrder,
  readOpenPanel,
  readRailOrder,
  readRailWidth,
  writeOpenPanel,
  writeRailOrder,
  writeRailWidth,
} from "./rail-storage.js";

const WIDTH_VARIABLE = "--focus-rail-width";
const KEY_STEPS = { plain: 16, withShift: 64 };

/** The tools next to a session: a strip of icons that open their panels. Only one panel is open at a time. */
export function ToolRail({ panels }: { panels: readonly RailPanel[] }) {
  const [openKey, setOpenKey] = useState(readOpenPanel);
  const [stored, setStored] = useState(readRailOrder);
  const [width, setWidth] = useState(() => readRailWidth(window.innerWidth));
  // A stored key that belongs to none of the panels finds nothing here, so the rail is drawn
  // collapsed. The layout below therefore goes by open, not by openKey.
  const open = panels.find(({ key }) => key === openKey);
  const isOpen = open !== undefined;
  useEffect(() => writeOpenPanel(openKey), [openKey]);
  // Set the rail's width as a CSS variable, because other elements are placed next to the rail.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so elements placed by the variable move in
    // the same frame as the rail. The cleanup also runs before each new width is set, and it
    // leaves no variable behind once the rail is collapsed or gone.
    const { style } = document.documentElement;
    if (isOpen) style.setProperty(WIDTH_VARIABLE, `${width}px`);
    return () => void style.removeProperty(WIDTH_VARIABLE);
  }, [isOpen, width]);

  const openPanel = (key: string) => {
    // An empty key collapses the rail, and the selector then falls back to openKey, the panel that
    // is closing. Opening a panel "notes" and collapsing it again thus both aim at
    // "rail-notes-icon". The icons sit in a different place in the two layouts, so React creates
    // them anew when the layout changes, and the pressed button is gone.
    followFocus(() => setOpenKey(key), `[data-tour="rail-${key || openKey}-icon"]`);
    // Move the focus from the icon to the search field, because the user wants to type there.
    const isSearch = panels.find((panel) => panel.key === key)?.isSearch;
    // The input must be in the document by now, so this has to come after followFocus.
    if (isSearch) document.querySelector<HTMLElement>("[data-rail-panel] input")?.focus();
  };

  const keys = panels.map(({ key }) => key);
  const order = railOrder(keys, stored);
  const move = (drop: Drop) => {
    const next = orderAfterDrop(order, drop.id, drop);
    setStored(next);
    writeRailOrder(next);
  };
  const icons = (
    <PanelIcons
      panels={order.flatMap((key) => panels.find((panel) => panel.key === key) ?? [])}
      openKey={open?.key ?? null}
      onOpen={openPanel}
      onDrop={move}
    />
  );
  if (!open) {
    return (
      <aside
        aria-label="Tools"
        data-help="focus#rail"
        className="w-11 shrink-0 overflow-x-hidden overflow-y-auto border-l border-hairline bg-surface-1 py-1"
      >
        {icons}
      </aside>
    );
  }
  // FocusKeeper has the panel's key, so switching panels builds the content anew, and a failure
  // caught in one panel doesn't stay on screen in the next.
  return (
    <aside
      aria-label="Tools"
      data-help="focus#rail"
      style={{ width }}
      className="relative flex min-h-0 max-w-full shrink-0 flex-col border-l border-hairline bg-surface-1"
    >
      <ResizeStrip
        edge="left"
        label="Resize the panel"
        title="Drag to resize"
        size={width}
        min={MIN_RAIL_PX}
        max={MAX_RAIL_PX}
        keySteps={KEY_STEPS}
        onGrow={(pixels) => {
          // The pixels are a change, not a new width: at 300, growing by a plain key step of 16
          // asks for 316, which is then clamped with regard to the window's width.
          const next = clampRailWidth(width + pixels, window.innerWidth);
          setWidth(next);
          writeRailWidth(next);
        }}
      />
      <header className="flex h-11 shrink-0 items-center gap-2 pr-1.5 pl-3 text-muted">
        {open.icon}
        <h3 className="min-w-0 flex-1 truncate text-label font-semibold uppercase">{open.title}</h3>
        <button
          type="button"
          aria-label={`Collapse ${open.title}`}
          title={`Collapse ${open.title}`}
          onClick={onePress(() => openPanel(""))}
          className="size-7 rounded-control text-title hover:bg-surface-2 hover:text-ink"
        >
          ›
        </button>
      </header>
      <div className="border-b border-hairline px-2 pb-1">{icons}</div>
      {/* If a panel fails, the terminals must keep working. */}
      <FocusKeeper key={open.key} data-rail-panel="" className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <ScreenBoundary>{open.content}</ScreenBoundary>
      </FocusKeeper>
    </aside>
  );
}

interface PanelIconsProps {
  panels: readonly RailPanel[];
  /** The key of the open panel. Null while the rail is collapsed. */
  openKey: string | null;
  /**
   * Gets the key of the pressed icon. For the icon of the open panel that is the key already set,
   * so the panel stays open.
   */
  onOpen: (key: string) => void;
  onDrop: (drop: Drop) => void;
}

function PanelIcons({ panels, openKey, onOpen, onDrop }: PanelIconsProps) {
  const isRow = openKey !== null;
  return (
    <DragArea onDrop={onDrop}>
      <DragList
        id="tools"
        kind="tool"
        label="Tools"
        axis={isRow ? "horizontal" : "vertical"}
        className={classNames("flex gap-0.5", isRow ? "flex-wrap" : "flex-col items-center")}
      >
        {panels.map(({ key, title, icon }) => (
          <DragItem key={key} id={key} label={title}>
            <button
              type="button"
              data-drag-grip=""
              data-tour={`rail-${key}-icon`}
              title={title}
              aria-label={isRow ? title : `Expand ${title}`}
              aria-current={key === openKey || undefined}
              // The icons move when a panel opens, so a double-click would press another one.
              onClick={onePress(() => onOpen(key))}
              className={classNames(
                "focus-inset flex size-8 items-center justify-center rounded-control transition-colors hover:text-ink",
                key === openKey ? "bg-accent-soft text-ink" : "text-muted hover:bg-surface-2",
              )}
            >
              {icon}
            </button>
          </DragItem>
        ))}
      </DragList>
    </DragArea>
  );
}
