import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { Button } from "./button.js";
import { Icon } from "./icon.js";
import { IconButton } from "./icon-button.js";
import { onePress } from "./one-press.js";
import { StatusDot } from "./status-dot.js";
import { TextWithSettingsPaths } from "./text-with-settings-paths.js";
import { dismissToast, type Toast, type ToastTone } from "./toast-store.js";
import type { Tone } from "./tone.js";

const MIN_LIFE_MS = 4500;
/** How long a notice stays for each of its letters. Slow readers read 13 letters a second. */
const MS_PER_LETTER = 75;
/** The least time that remains after the user has stopped pointing at a notice. */
const MIN_REST_MS = 1000;
/** The gap between the window's edge and the first notice, and between two notices. */
const GAP_PX = 8;

const dotTones: Record<ToastTone, Tone> = { success: "done", error: "blocked", warn: "warn", info: "accent" };

interface ToastItemProps {
  toast: Toast;
  /** The remaining time of each notice, by id. A notice has none before it is first shown. */
  rests: Map<number, number>;
  /** Whether a dialog covers the notice. Its time doesn't run then, because the user can't read it. */
  isCovered?: boolean;
  /**
   * The height that the notice may have. If that isn't enough, it shows only its first line until the user presses it.
   */
  room?: number;
}

export function ToastItem({ toast, rests, isCovered = false, room }: ToastItemProps) {
  const { id, message, tone, sticky, about, actions = [] } = toast;
  const [isPointedAt, setPointedAt] = useState(false);
  const [hasFocus, setFocus] = useState(false);
  const [isMoved] = useState(() => rests.has(id));
  const isPageHidden = useIsPageHidden();
  const isHeld = sticky || isCovered || isPointedAt || hasFocus || isPageHidden;
  useEffect(() => {
    const rest = rests.get(id) ?? Math.max(MIN_LIFE_MS, message.length * MS_PER_LETTER);
    rests.set(id, rest);
    if (isHeld) return;
    const start = Date.now();
    const timer = setTimeout(() => dismissToast(id), rest);
    return () => {
      clearTimeout(timer);
      rests.set(id, Math.max(MIN_REST_MS, rest - (Date.now() - start)));
    };
  }, [id, message, isHeld, rests]);

  const element = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState(0);
  const [isUnfolded, setUnfolded] = useState(false);
  useLayoutEffect(() => setHeight(element.current?.offsetHeight ?? 0), []);
  const isFolded = room !== undefined && height + GAP_PX > room && !isUnfolded;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only stays while it is read.
    <div
      ref={element}
      // A notice that has moved was already read out when it first appeared.
      aria-live={isMoved ? "off" : undefined}
      onPointerEnter={() => setPointedAt(true)}
      onPointerLeave={() => setPointedAt(false)}
      onFocus={() => setFocus(true)}
      onBlur={() => setFocus(false)}
      className="pointer-events-auto flex min-w-65 max-w-[min(24rem,calc(100vw-2rem))] items-start gap-2.5 rounded-card border border-hairline-strong bg-elev py-2 pr-1.5 pl-3.5 text-body text-ink shadow-float motion-safe:animate-rise"
    >
      <StatusDot tone={dotTones[tone]} className="mt-2.5" />
      {isFolded ? (
        <button
          type="button"
          aria-expanded={false}
          onClick={() => setUnfolded(true)}
          className="min-w-0 flex-1 truncate rounded-control py-1 text-left"
        >
          {message}
        </button>
      ) : (
        <div className="min-w-0 flex-1 py-1">
          {about && <p className="truncate text-label font-medium text-muted">{about}</p>}
          <p dir="ltr" className="max-h-[40vh] overflow-y-auto whitespace-pre-line wrap-anywhere">
            <TextWithSettingsPaths>{message}</TextWithSettingsPaths>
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
      )}
      <IconButton label="Dismiss" size="sm" onClick={onePress(() => dismissToast(id))}>
        <Icon name="close" />
      </IconButton>
    </div>
  );
}

function useIsPageHidden(): boolean {
  return useSyncExternalStore(watchVisibility, () => document.visibilityState === "hidden");
}

function watchVisibility(listener: () => void): () => void {
  document.addEventListener("visibilitychange", listener);
  return () => document.removeEventListener("visibilitychange", listener);
}
