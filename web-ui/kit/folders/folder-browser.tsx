import { type KeyboardEvent, useId, useLayoutEffect, useRef } from "react";
import { Button } from "../button.js";
import { classNames } from "../class-names.js";
import { Icon } from "../icon.js";
import { Spinner } from "../loading.js";
import { moveBetweenRows } from "../move-between-rows.js";
import type { FolderBrowserState } from "./use-folder-browser.js";

/**
 * Shows the folders of this machine. A click or Enter selects a folder, a double click or a second Enter opens it. The
 * caller sets the height, and adds the buttons that confirm the selection:
 *
 * ```tsx
 * const browser = useFolderBrowser(startPath);
 * <FolderBrowser browser={browser} className="h-80" />
 * <Button disabled={!browser.selected} …>Select</Button>
 * ```
 */
export function FolderBrowser({ browser, className }: { browser: FolderBrowserState; className?: string }) {
  const { listing, selected } = browser;
  const choice = selected ?? listing?.current ?? "~";
  return (
    <div
      className={classNames("flex min-h-0 overflow-hidden rounded-card border border-hairline", className)}
    >
      <Locations browser={browser} />
      <div className="flex min-w-0 flex-1 flex-col">
        <div className="flex shrink-0 flex-wrap items-center gap-x-2 border-b border-hairline py-1.5 pr-1.5 pl-3">
          {/* Cuts off the beginning of a long path, because its end says more. */}
          <bdi title={choice} dir="rtl" className="min-w-28 flex-1 truncate text-left font-mono text-label">
            <bdi dir="ltr">{choice}</bdi>
          </bdi>
          <Button
            type="button"
            size="sm"
            variant="ghost"
            title="Create a new folder on disk inside the current directory"
            disabled={!listing}
            onClick={() => void browser.createFolder()}
          >
            + New Folder
          </Button>
        </div>
        <FolderRows browser={browser} />
      </div>
    </div>
  );
}

function Locations({ browser }: { browser: FolderBrowserState }) {
  const { listing, open } = browser;
  return (
    <nav
      aria-label="Locations"
      className="flex w-36 shrink-0 flex-col overflow-y-auto border-r border-hairline bg-surface-2/50 p-1.5"
    >
      <p aria-hidden="true" className="px-2 py-1 text-label font-medium text-faint">
        Locations
      </p>
      {listing?.mounts.map(({ name, path }) => (
        <button
          key={path}
          type="button"
          title={path}
          aria-current={path === listing.current ? "location" : undefined}
          onClick={() => open(path)}
          className={classNames(
            "focus-inset h-7 shrink-0 truncate rounded-control px-2 text-left transition-colors",
            path === listing.current
              ? "bg-accent-soft text-ink"
              : "text-muted hover:bg-surface-2 hover:text-ink",
          )}
        >
          {name}
        </button>
      ))}
    </nav>
  );
}

function FolderRows({ browser }: { browser: FolderBrowserState }) {
  const { listing, selected, problem, open, select } = browser;
  const list = useRef<HTMLDivElement>(null);
  const hadFocus = useRef(false);
  const hint = useId();
  const current = listing?.current;
  useLayoutEffect(() => {
    if (current === undefined) return;
    list.current?.scrollTo({ top: 0 });
    // Focus the first row, because the row that was opened is gone, and the focus with it.
    const isLost = !document.activeElement || document.activeElement === document.body;
    if (hadFocus.current && isLost) list.current?.querySelector<HTMLElement>("[data-row]")?.focus();
  }, [current]);

  const hasParent = listing && listing.parent !== listing.current;
  const entries = listing?.entries ?? [];
  // Tab reaches only one row. Otherwise the way to the buttons below would lead through thousands of folders.
  const stop = entries.some(({ path }) => path === selected) ? selected : hasParent ? ".." : entries[0]?.path;
  const openWithEnter = (event: KeyboardEvent, path: string) => {
    if (event.key !== "Enter" || path !== selected) return;
    event.preventDefault();
    open(path);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the controls of a form.
    <div
      ref={list}
      role="group"
      aria-label="Folders"
      aria-describedby={hint}
      onKeyDown={moveBetweenRows}
      onFocus={() => {
        hadFocus.current = true;
      }}
      onBlur={() => {
        hadFocus.current = false;
      }}
      className="min-h-0 flex-1 overflow-y-auto p-1.5"
    >
      <p id={hint} hidden>
        Arrow keys go from folder to folder.
      </p>
      {!listing && !problem && <Spinner className="m-2" />}
      {hasParent && (
        <button
          type="button"
          data-row=""
          tabIndex={stop === ".." ? 0 : -1}
          aria-label="Parent folder"
          // Ignores the second click of a double click, which would hit this button in the folder that has just opened.
          onClick={({ detail }) => detail <= 1 && open(listing.parent)}
          className={rowClasses}
        >
          <Icon name="folder" className="text-faint" /> ..
        </button>
      )}
      {entries.map(({ name, path }) => (
        <button
          key={path}
          type="button"
          data-row=""
          tabIndex={path === stop ? 0 : -1}
          aria-pressed={path === selected}
          title={name}
          onClick={() => select(path)}
          onDoubleClick={() => open(path)}
          onKeyDown={(event) => openWithEnter(event, path)}
          className={classNames(rowClasses, path === selected && "bg-accent-soft!")}
        >
          <Icon name="folder" className="text-muted" />
          <span className="min-w-0 truncate">{name}</span>
        </button>
      ))}
      {problem && <p className="px-2 py-1.5 text-blocked wrap-anywhere">{problem}</p>}
      {listing && !problem && entries.length === 0 && (
        <p className="px-2 py-1.5 text-muted">No subdirectories</p>
      )}
    </div>
  );
}

/** Rows out of view aren't laid out, because there may be ten thousand of them. */
const rowClasses =
  "focus-inset flex h-7 w-full items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-surface-2 [content-visibility:auto] [contain-intrinsic-height:1.75rem]";
