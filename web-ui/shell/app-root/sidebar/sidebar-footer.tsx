/*
 * Draws the bar at the bottom of the sidebar, with a button that opens and closes the list of
 * shortcuts and, if the caller passes `onShowHistory`, one for the project's history. Whether the
 * list is open is state of this component, so it is closed again after each mount. Opening it
 * mounts the list, and its ref then calls `showWhole`.
 */
import { useState } from "react";
import { Icon } from "../../../kit/icon.js";
import { shortcutList } from "../../shortcuts.js";

const buttonClass =
  "flex h-7 items-center gap-1 rounded-control px-2 text-label text-muted transition-colors hover:bg-surface-2 hover:text-ink";

/** `onShowHistory` is missing if no project is active. */
export function SidebarFooter({ onShowHistory }: { onShowHistory?: () => void }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <footer className="shrink-0 border-t border-hairline px-2 py-1.5">
      <div className="flex items-center justify-between">
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)} className={buttonClass}>
          <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="size-3!" />
          All shortcuts
        </button>
        {onShowHistory && (
          <button type="button" title="Project history" onClick={onShowHistory} className={buttonClass}>
            History
          </button>
        )}
      </div>
      {isOpen && (
        <dl ref={showWhole} className="px-2 pb-1 text-label">
          {shortcutList.map(({ label, keys }) => (
            <div key={label} className="flex h-6 items-center justify-between gap-2">
              <dt className="text-muted">{label}</dt>
              <dd className="flex gap-1">
                {keys.map((key) => (
                  <kbd
                    key={key}
                    className="rounded-[0.25rem] border border-hairline-strong px-1 font-mono text-[0.6875rem] leading-4"
                  >
                    {key}
                  </kbd>
                ))}
              </dd>
            </div>
          ))}
        </dl>
      )}
    </footer>
  );
}

/** Scrolls to the list of shortcuts, because it may open below the visible part of the sidebar. */
function showWhole(element: HTMLElement | null): void {
  // React passes null when the list is removed, hence the `?.`. Because this function is defined
  // outside of the component, it stays the same between renders; an inline ref would run again,
  // and scroll again, on each render.
  element?.scrollIntoView({ block: "nearest" });
}
