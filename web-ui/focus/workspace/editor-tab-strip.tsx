/*
 * Shows the open files as a row of tabs with a close button each and one shared context menu. The
 * strip owns only the menu's state; which tabs are open and which is active comes from the caller,
 * and each change is requested through a callback. A tab reports arrow keys as a step of 1 or -1,
 * and the strip turns that into a position, because only the strip knows the neighbours. Unsaved
 * marks come from the buffer that each tab reads for itself.
 */
import { useRef, useState } from "react";
import { classNames } from "../../kit/class-names.js";
import { ContextMenu, isMenuKey, menuPoint, type Point } from "../../kit/context-menu.js";
import { Icon } from "../../kit/icon.js";
import { TabStrip } from "../../kit/tab-strip.js";
import { FileIcon } from "../explorer/file-icon.js";
import { fileNameOf, folderOf, parseTabKey, tabTitle } from "../model/tab-keys.js";
import { useChosenInSight } from "../model/use-chosen-in-sight.js";
import { type FileBufferSet, useBuffer } from "./buffers/file-buffer-set.js";

interface EditorTabStripProps {
  /**
   * The order of the keys is the order on screen, and the stepping by arrow keys relies on it.
   */
  open: readonly string[];
  active: string | null;
  buffers: FileBufferSet;
  /** Shows a tab, and lets the user move on to the next one by key. */
  onActivate: (key: string) => void;
  /** Called when the user clicks a tab, or presses Enter on it. */
  onPress: (key: string) => void;
  onClose: (key: string) => void;
  /**
   * The second argument is the tab to show afterwards, or null if none remains.
   */
  onCloseMany: (keys: readonly string[], activate: string | null) => void;
}

export function EditorTabStrip(props: EditorTabStripProps) {
  const { open, active, buffers, onActivate, onPress, onClose, onCloseMany } = props;
  // Keeps the key instead of an index, so the menu still acts on the right tab if others open or
  // close while it is shown.
  const [menu, setMenu] = useState<{ key: string; at: Point } | null>(null);
  const strip = useRef<HTMLDivElement>(null);
  useChosenInSight(strip, active);
  // Runs parallel to `open`, so one index fits both. If two tabs are both called "index.ts", the
  // filter below finds 2 matches for each, and both show their folder.
  const names = open.map((key) => tabTitle(parseTabKey(key)).name);
  const step = (from: number, by: number) => {
    // Wraps around at both ends. Adding the length keeps the result from going negative: with 3
    // tabs, a step of -1 from 0 gives (0 - 1 + 3) % 3 = 2, and a step of 1 from 2 gives 6 % 3 = 0.
    const at = (from + by + open.length) % open.length;
    const next = open[at];
    if (next !== undefined) onActivate(next);
    // The index into `open` also fits the elements found, because the tabs are rendered in that
    // order and the close buttons don't have the tab role. Inactive tabs have a tab index of -1,
    // which still lets a script focus them.
    strip.current?.querySelectorAll<HTMLElement>('[role="tab"]')[at]?.focus();
  };
  return (
    <TabStrip
      ref={strip}
      role="tablist"
      aria-label="Open files"
      // If no file is open, the buttons next to the tabs get the room.
      className={classNames("fade-end flex-1", open.length > 0 && "min-w-24")}
    >
      {open.map((key, index) => (
        <EditorTabButton
          key={key}
          tabKey={key}
          isActive={key === active}
          showsFolder={names.filter((name) => name === names[index]).length > 1}
          buffers={buffers}
          onPress={() => onPress(key)}
          onClose={() => onClose(key)}
          onMenu={(at) => setMenu({ key, at })}
          onStep={(by) => step(index, by)}
        />
      ))}
      {menu && (
        <ContextMenu
          at={menu.at}
          label="Tab"
          onClose={() => setMenu(null)}
          items={[
            { label: "Close", onSelect: () => onClose(menu.key) },
            {
              label: "Close others",
              disabled: open.length < 2,
              // The tab whose menu is open is the one that stays, and it is also activated, since
              // the active tab may be among those that close.
              onSelect: () =>
                onCloseMany(
                  open.filter((key) => key !== menu.key),
                  menu.key,
                ),
            },
            { label: "Close all", onSelect: () => onCloseMany(open, null) },
          ]}
        />
      )}
    </TabStrip>
  );
}

interface EditorTabButtonProps {
  tabKey: string;
  isActive: boolean;
  /** Whether another tab has the same name. */
  showsFolder: boolean;
  buffers: FileBufferSet;
  onPress: () => void;
  onClose: () => void;
  onMenu: (at: Point) => void;
  /** Moves to a neighbouring tab. */
  onStep: (step: number) => void;
}

/**
 * Only the active tab can be reached with the Tab key; the arrow keys lead to the others. Enter
 * needs no handler, because a focused button turns it into a click.
 */
function EditorTabButton(props: EditorTabButtonProps) {
  const { tabKey, isActive, showsFolder, buffers, onPress, onClose, onMenu, onStep } = props;
  const tab = parseTabKey(tabKey);
  const { name, hint } = tabTitle(tab);
  const buffer = useBuffer(buffers, tabKey);
  // The buffer is read for each kind of tab, because a hook can't be called conditionally. The
  // check of the tab's kind then keeps other tabs from being marked as unsaved.
  const isDirty = tab.kind === "file" && buffer.kind === "text" && buffer.dirty;
  // Tabs of a kind without a path get neither a file icon nor a folder.
  const path = "path" in tab ? tab.path : null;
  const folder = path && showsFolder && folderOf(path);
  const closeTitle = isDirty ? "Unsaved changes. Close" : "Close";
  return (
    <span
      className={classNames(
        "group flex h-8 shrink-0 items-center border-r border-hairline",
        isActive ? "bg-bg text-ink" : "bg-surface-1 text-muted hover:text-ink",
      )}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        tabIndex={isActive ? 0 : -1}
        title={hint}
        onClick={onPress}
        onAuxClick={(event) => event.button === 1 && onClose()}
        onContextMenu={(event) => {
          // Keeps the browser's own menu from opening on top of this one.
          event.preventDefault();
          onMenu({ x: event.clientX, y: event.clientY });
        }}
        onKeyDown={(event) => {
          if (isMenuKey(event)) {
            event.preventDefault();
            // A key press has no pointer position, so the place of the menu is worked out from the
            // tab itself.
            onMenu(menuPoint(event.currentTarget));
          }
          // Ignore keys with Alt, because the browser uses Alt and an arrow key to go back or forward.
          if (event.altKey) return;
          if (event.key === "ArrowRight") onStep(1);
          if (event.key === "ArrowLeft") onStep(-1);
          // Keyboard counterpart of the close button, which is out of the tab order and hidden
          // from screen readers.
          if (event.key === "Delete") onClose();
        }}
        className="focus-inset flex h-full max-w-64 items-center gap-1.5 pl-3"
      >
        {path && <FileIcon name={fileNameOf(path)} />}
        <span className="truncate">{name}</span>
        {isDirty && <span className="sr-only">, unsaved</span>}
        {folder && <span className="max-w-24 truncate text-label text-faint">{folder}</span>}
      </button>
      {/* Only for the mouse, because a tab list may only contain tabs. The Delete key does the same. */}
      <button
        type="button"
        aria-hidden="true"
        title={closeTitle}
        tabIndex={-1}
        onClick={onClose}
        className="mx-1 flex size-5 items-center justify-center rounded-control text-label hover:bg-surface-2"
      >
        {isDirty && (
          <span aria-hidden="true" className="size-2 shrink-0 rounded-pill bg-accent group-hover:hidden" />
        )}
        <span className={isDirty ? "hidden group-hover:flex" : "flex"}>
          <Icon name="close" />
        </span>
      </button>
    </span>
  );
}
