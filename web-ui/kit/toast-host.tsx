import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { classNames } from "./class-names.js";
import { topmostModal } from "./layer.js";
import { ToastItem } from "./toast-item.js";
import { subscribeToasts, type Toast } from "./toast-store.js";

/**
 * Shows all notices, the newest at the bottom. Mounted once for the page. While a dialog is open, new notices appear
 * above its top edge, because dialogs have their buttons at the bottom. Older ones stay in their corner behind the
 * dialog's backdrop, because over the dialog they would look like a part of it.
 */
export function ToastHost() {
  const [toasts, setToasts] = useState<readonly Toast[]>([]);
  useEffect(() => subscribeToasts(setToasts), []);
  const dialog = useSyncExternalStore(watchDialogs, topmostModal);
  const top = useTopOf(dialog);
  const lastBefore = dialog ? lastToastBefore(dialog, toasts) : Number.POSITIVE_INFINITY;
  /**
   * The remaining time of each notice. A notice that moves to another position keeps its time, and isn't read out
   * again.
   */
  const rests = useRef(new Map<number, number>()).current;
  useEffect(() => {
    const ids = new Set(toasts.map(({ id }) => id));
    for (const id of rests.keys()) if (!ids.has(id)) rests.delete(id);
  }, [toasts, rests]);

  const older = toasts.filter(({ id }) => id <= lastBefore);
  const newer = toasts.filter(({ id }) => id > lastBefore);
  // Both regions always exist, because screen readers often ignore a region that appears together with its text.
  return (
    <>
      <div
        className={classNames(
          // Some notices stay for days, so their height is limited to keep them below the bar at the top. In reverse
          // order, the newest ones are visible if there are too many.
          "pointer-events-none fixed right-0 bottom-[var(--notices-above,0px)] flex max-h-[calc(100dvh-var(--notices-above,0px)-2.5rem)] flex-col-reverse overflow-y-auto",
          // A box that scrolls cuts off shadows, so leave room for them. At the bottom, the room is outside of the box.
          "-mb-10 pt-6 pr-4 pb-14 pl-10",
          // Menus that the user opens in this corner cover the notices, and so does an open dialog.
          dialog ? "z-tour" : "z-activity",
        )}
      >
        <div aria-live="polite" aria-atomic="false" className="flex flex-col items-end gap-2">
          {older.map((toast) => (
            <ToastItem key={toast.id} toast={toast} rests={rests} isCovered={dialog !== null} />
          ))}
        </div>
      </div>
      <div
        aria-live="polite"
        aria-atomic="false"
        className="pointer-events-none fixed inset-x-4 top-2 z-toast flex flex-col items-center gap-2"
      >
        {newer.map((toast) => (
          <ToastItem key={toast.id} toast={toast} rests={rests} room={top / newer.length} />
        ))}
      </div>
    </>
  );
}

/**
 * Calls the listener when a dialog opens or closes. This isn't done in CSS with `:has()` on the body, because each
 * letter typed anywhere would then make the browser search the whole page.
 */
function watchDialogs(listener: () => void): () => void {
  // It is enough to watch the children of the body, because all dialogs are among them.
  const observer = new MutationObserver(listener);
  observer.observe(document.body, { childList: true });
  return () => observer.disconnect();
}

const lastBefore = new WeakMap<HTMLElement, number>();

/** Returns the id of the last notice that was there when the dialog opened. */
function lastToastBefore(dialog: HTMLElement, toasts: readonly Toast[]): number {
  const known = lastBefore.get(dialog) ?? toasts.at(-1)?.id ?? 0;
  lastBefore.set(dialog, known);
  return known;
}

/** Returns the room above a dialog, in pixels. */
function useTopOf(dialog: HTMLElement | null): number {
  const [top, setTop] = useState(0);
  useLayoutEffect(() => {
    if (!dialog) return;
    const measure = () => setTop(dialog.getBoundingClientRect().top);
    measure();
    // The dialog is centred, so its top moves when its height or the window's height changes.
    const observer = new ResizeObserver(measure);
    observer.observe(dialog);
    if (dialog.parentElement) observer.observe(dialog.parentElement);
    return () => observer.disconnect();
  }, [dialog]);
  return top;
}
