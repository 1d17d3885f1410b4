import { useEffect, useRef, useState, useSyncExternalStore } from "react";
import { Button } from "./button.js";
import { classNames } from "./class-names.js";
import { Icon } from "./icon.js";
import { IconButton } from "./icon-button.js";
import { topmostModal } from "./layer.js";
import { StatusDot } from "./status-dot.js";
import { TextWithPlaces } from "./text-with-places.js";
import { dismissToast, subscribeToasts, type Toast, type ToastTone } from "./toast-store.js";
import type { Tone } from "./tone.js";

const MIN_LIFE_MS = 4500;
/** Slow readers take 13 letters a second. */
const MS_PER_LETTER = 75;
/** Whoever has just left a notice still sees it go. */
const MIN_REST_MS = 1000;

const dotTones: Record<ToastTone, Tone> = { success: "done", error: "blocked", warn: "warn", info: "accent" };

/** Shows all notices, newest at the bottom. Mounted once for the page. */
export function ToastHost() {
  const [toasts, setToasts] = useState<readonly Toast[]>([]);
  useEffect(() => subscribeToasts(setToasts), []);
  const isDialogOpen = useIsDialogOpen();
  // The region always stands: one that comes together with its text is often not read out.
  return (
    <div
      aria-live="polite"
      aria-atomic="false"
      className={classNames(
        "pointer-events-none fixed z-toast flex flex-col gap-2",
        // Dialogs have their buttons at the bottom, and leave room above themselves.
        isDialogOpen
          ? "inset-x-4 top-2 items-center"
          : "right-4 bottom-[calc(var(--notices-above,0px)+1rem)] items-end",
      )}
    >
      {toasts.map((toast) => (
        <ToastItem key={toast.id} toast={toast} />
      ))}
    </div>
  );
}

function ToastItem({ toast }: { toast: Toast }) {
  const { id, message, tone, sticky, about, actions = [] } = toast;
  const [isPointedAt, setPointedAt] = useState(false);
  const [hasFocus, setFocus] = useState(false);
  const isPageHidden = useIsPageHidden();
  const isHeld = sticky || isPointedAt || hasFocus || isPageHidden;
  const rest = useRef(Math.max(MIN_LIFE_MS, message.length * MS_PER_LETTER));
  useEffect(() => {
    if (isHeld) return;
    const start = Date.now();
    const timer = setTimeout(() => dismissToast(id), rest.current);
    return () => {
      clearTimeout(timer);
      rest.current = Math.max(MIN_REST_MS, rest.current - (Date.now() - start));
    };
  }, [id, isHeld]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only stays while it is read.
    <div
      onPointerEnter={() => setPointedAt(true)}
      onPointerLeave={() => setPointedAt(false)}
      onFocus={() => setFocus(true)}
      onBlur={() => setFocus(false)}
      className="pointer-events-auto flex min-w-65 max-w-[min(24rem,calc(100vw-2rem))] items-start gap-2.5 rounded-card border border-hairline-strong bg-elev py-2 pr-1.5 pl-3.5 text-body text-ink shadow-float motion-safe:animate-rise"
    >
      <StatusDot tone={dotTones[tone]} className="mt-2.5" />
      <div className="min-w-0 flex-1 py-1">
        {about && <p className="truncate text-label font-medium text-muted">{about}</p>}
        <p className="max-h-[40vh] overflow-y-auto whitespace-pre-line wrap-anywhere">
          <TextWithPlaces>{message}</TextWithPlaces>
        </p>
        {actions.length > 0 && (
          <div className="mt-2 mb-1 flex flex-wrap gap-2">
            {actions.map((action) => (
              <Button
                key={action.label}
                type="button"
                size="sm"
                onClick={() => {
                  dismissToast(id);
                  action.run();
                }}
              >
                {action.label}
              </Button>
            ))}
          </div>
        )}
      </div>
      <IconButton label="Dismiss" size="sm" onClick={() => dismissToast(id)}>
        <Icon name="close" />
      </IconButton>
    </div>
  );
}

/** Not by `:has()` on the body: with that, each letter typed anywhere makes the browser look through the whole page. */
function useIsDialogOpen(): boolean {
  return useSyncExternalStore(watchDialogs, () => topmostModal() !== null);
}

/** All dialogs are drawn right into the body. */
function watchDialogs(listener: () => void): () => void {
  const observer = new MutationObserver(listener);
  observer.observe(document.body, { childList: true });
  return () => observer.disconnect();
}

function useIsPageHidden(): boolean {
  return useSyncExternalStore(watchVisibility, () => document.visibilityState === "hidden");
}

function watchVisibility(listener: () => void): () => void {
  document.addEventListener("visibilitychange", listener);
  return () => document.removeEventListener("visibilitychange", listener);
}
