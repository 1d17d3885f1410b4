import { useEffect, useState } from "react";
import { Button } from "./button.js";
import { Icon } from "./icon.js";
import { IconButton } from "./icon-button.js";
import { StatusDot } from "./status-dot.js";
import { dismissToast, subscribeToasts, type Toast, type ToastTone } from "./toast-store.js";
import type { Tone } from "./tone.js";

const TOAST_LIFE_MS = 4500;

const dotTones: Record<ToastTone, Tone> = { success: "done", error: "blocked", warn: "warn", info: "accent" };

/** Shows all notices, newest at the bottom. Mounted once for the page. */
export function ToastHost() {
  const [toasts, setToasts] = useState<readonly Toast[]>([]);
  useEffect(() => subscribeToasts(setToasts), []);
  // The region always stands: one that comes together with its text is often not read out.
  return (
    <div
      aria-live="polite"
      aria-atomic="false"
      className="pointer-events-none fixed right-4 bottom-4 z-toast flex flex-col items-end gap-2"
    >
      {toasts.map((toast) => (
        <ToastItem key={toast.id} toast={toast} />
      ))}
    </div>
  );
}

function ToastItem({ toast }: { toast: Toast }) {
  const { id, message, tone, sticky, actions = [] } = toast;
  useEffect(() => {
    if (sticky) return;
    const timer = setTimeout(() => dismissToast(id), TOAST_LIFE_MS);
    return () => clearTimeout(timer);
  }, [id, sticky]);
  return (
    <div className="pointer-events-auto flex min-w-65 max-w-96 items-start gap-2.5 rounded-card border border-hairline-strong bg-elev py-2 pr-1.5 pl-3.5 text-body text-ink shadow-float motion-safe:animate-rise">
      <StatusDot tone={dotTones[tone]} className="mt-2.5" />
      <div className="min-w-0 flex-1 py-1">
        <p className="whitespace-pre-line wrap-anywhere">{message}</p>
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
