import { type RefObject, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { topmostModal, useLayer } from "../../kit/layer.js";
import { openDocumentation } from "../../shell/documentation.js";
import { isEditableTarget } from "../../shell/shortcuts.js";
import { leaveHelp, onHelpEscape } from "./help-keys.js";
import { setHelpMode } from "./help-mode-flag.js";
import { HelpTooltip } from "./help-tooltip.js";
import type { HelpMark } from "./measure-help-marks.js";
import { useHelpMarks } from "./use-help-marks.js";

const HIDE_DELAY_MS = 200;
/**
 * `OFFSET` is the distance between an outline and its area. If an area is closer to the window's left or top edge than
 * `EDGE`, its number is moved inside. Both are in pixels.
 */
const OFFSET = 3;
const EDGE = 14;

function openPage(ref?: string): void {
  // Must come first, so that the documentation later returns the focus to where it was before help mode.
  setHelpMode(false);
  openDocumentation(ref);
}

/** Outlines everything on the page that the manual explains. The page below can still be used. */
export function HelpLayer() {
  const layer = useRef<HTMLDivElement>(null);
  const marks = useHelpMarks(layer);
  const { shown, show, hideSoon } = useExplained();
  useTabIntoOutlines(layer);
  // Only needed for the browser's Back button. The keys are handled by `listenForHelpKeys`.
  useLayer({ isOpen: true, element: layer, onEscape: leaveHelp });
  const explained = marks?.find(({ ref }) => ref === shown);
  return createPortal(
    <div
      ref={layer}
      data-help-layer=""
      className="pointer-events-none fixed inset-0 z-activity data-measuring:**:pointer-events-none! bg-[rgb(0_0_0/20%)] text-body text-ink"
    >
      {marks?.map((mark, index) => (
        // biome-ignore lint/a11y/noStaticElementInteractions: what it holds takes the keys.
        <div
          key={mark.ref}
          data-help-area=""
          onPointerEnter={() => show(mark.ref)}
          onPointerLeave={hideSoon}
          onFocus={() => show(mark.ref)}
          onBlur={hideSoon}
        >
          <Outline mark={mark} number={index + 1} onOpen={() => openPage(mark.ref)} />
          {mark === explained && <HelpTooltip mark={mark} onOpen={openPage} />}
        </div>
      ))}
      {marks && !explained && <Hint isEmpty={marks.length === 0} />}
    </div>,
    document.body,
  );
}

/**
 * Makes the Tab key lead to the outlines, although they are at the end of the page. Does nothing in fields where Tab
 * types something.
 */
function useTabIntoOutlines(layer: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Tab" || event.defaultPrevented || isEditableTarget(event.target) || topmostModal())
        return;
      if (layer.current?.contains(document.activeElement)) return;
      const outlines = [...(layer.current?.querySelectorAll<HTMLElement>("[data-help-area] > button") ?? [])];
      const next = event.shiftKey ? outlines.at(-1) : outlines[0];
      if (!next) return;
      event.preventDefault();
      next.focus();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [layer]);
}

/**
 * Returns the area whose text is shown. The text disappears after a delay, so that the pointer or focus can cross the
 * gap between an outline and its text.
 */
function useExplained() {
  const [shown, setShown] = useState<string | null>(null);
  const current = useRef(shown);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** Whether a closed text is just returning the focus to its outline, which must not open the text again. */
  const isReturning = useRef(false);
  useEffect(() => {
    current.current = shown;
  }, [shown]);
  useEffect(() => {
    const stop = onHelpEscape(() => {
      const isShown = current.current !== null;
      const outline = document.activeElement?.closest("[data-help-area]")?.querySelector("button");
      isReturning.current = true;
      outline?.focus();
      isReturning.current = false;
      setShown(null);
      return isShown;
    });
    return () => {
      stop();
      clearTimeout(timer.current);
    };
  }, []);
  return {
    shown,
    show(ref: string) {
      clearTimeout(timer.current);
      if (!isReturning.current) setShown(ref);
    },
    hideSoon() {
      clearTimeout(timer.current);
      timer.current = setTimeout(() => setShown(null), HIDE_DELAY_MS);
    },
  };
}

interface OutlineProps {
  mark: HelpMark;
  number: number;
  onOpen: () => void;
}

function Outline({ mark, number, onOpen }: OutlineProps) {
  const { left, top, right, bottom, heading } = mark;
  const isAtEdge = left < EDGE || top < EDGE;
  const x = Math.max(1, left - OFFSET);
  const y = Math.max(1, top - OFFSET);
  return (
    <button
      type="button"
      aria-label={`Help: ${heading}`}
      onClick={onOpen}
      style={{ left: x, top: y, width: right + OFFSET - x, height: bottom + OFFSET - y }}
      className="pointer-events-auto fixed rounded-control border-2 border-accent bg-accent/8 transition-colors hover:bg-accent/16 focus-visible:bg-accent/16"
    >
      <span
        aria-hidden="true"
        className={classNames(
          "digits absolute flex size-5 items-center justify-center rounded-pill bg-accent text-label font-bold text-accent-ink",
          isAtEdge ? "top-0.5 left-0.5" : "-top-2.5 -left-2.5",
        )}
      >
        {number}
      </span>
    </button>
  );
}

function Hint({ isEmpty }: { isEmpty: boolean }) {
  return (
    <div className="pointer-events-auto fixed right-4 bottom-4 flex max-w-[calc(100vw-2rem)] items-center gap-2 rounded-card border border-hairline-strong bg-surface-1 py-1.5 pr-1.5 pl-4 shadow-float">
      {isEmpty ? (
        <>
          <p role="status">No help for this screen yet.</p>
          <Button type="button" size="sm" onClick={() => openPage()}>
            Open documentation
          </Button>
        </>
      ) : (
        <p role="status">Point at a highlighted area to see how it works. Esc to leave.</p>
      )}
      <IconButton size="sm" label="Leave help mode" onClick={() => setHelpMode(false)}>
        <Icon name="close" />
      </IconButton>
    </div>
  );
}
