import { type HTMLAttributes, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { classNames } from "./class-names.js";
import { FieldContext } from "./field-control.js";
import { holdTab } from "./hold-tab.js";
import { returnFocus, useLayer } from "./layer.js";
import { moveBetweenRows } from "./move-between-rows.js";
import { type FloatingPosition, type FloatingPreference, placeFloating } from "./place-floating.js";

export interface FloatingPanelProps extends HTMLAttributes<HTMLDivElement> {
  trigger: RefObject<HTMLElement | null>;
  onClose: () => void;
  align?: FloatingPreference["align"];
  placement?: FloatingPreference["placement"];
  /**
   * The height that the panel needs. If there is less room, it opens on the other side, unless there is even less room
   * there. Defaults to the panel's own height.
   */
  heightRem?: number;
  /** A CSS length. The panel also never grows beyond the window. */
  maxHeight?: string;
  /** Whether Tab stays inside the panel instead of closing it. For a small form. */
  holdsTab?: boolean;
}

/**
 * A list or menu above the page, where no scrolling parent cuts it off. Render it only while it is open. The arrow keys
 * move between rows with `data-row`. Unless `holdsTab` is set, Tab closes the panel and continues from the trigger.
 */
export function FloatingPanel(props: FloatingPanelProps) {
  const {
    trigger,
    onClose,
    align = "left",
    placement = "below",
    heightRem,
    maxHeight = "100vh",
    holdsTab = false,
    className,
    style,
    children,
    ...rest
  } = props;
  const panel = useRef<HTMLDivElement>(null);
  const [position, setPosition] = useState<FloatingPosition | null>(null);
  useLayer({ isOpen: true, element: panel, trigger, onEscape: onClose, onPressOutside: onClose });

  useLayoutEffect(() => {
    const measure = () => {
      const element = panel.current;
      const box = trigger.current?.getBoundingClientRect();
      if (!element || !box) return;
      const remPx = Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
      const view = { width: document.documentElement.clientWidth, height: window.innerHeight };
      const height = heightRem ? heightRem * remPx : element.scrollHeight;
      const next = placeFloating(box, view, { align, placement, height, width: element.offsetWidth });
      setPosition((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next));
    };
    measure();
    // Listen in the capture phase, because the scroll events of inner elements don't bubble.
    window.addEventListener("scroll", measure, true);
    window.addEventListener("resize", measure);
    return () => {
      window.removeEventListener("scroll", measure, true);
      window.removeEventListener("resize", measure);
    };
  }, [trigger, align, placement, heightRem]);

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: callers give the role; the rows inside handle the keys.
    <div
      {...rest}
      ref={panel}
      style={{
        ...style,
        ...(position
          ? { ...position, maxHeight: `min(${position.maxHeight}px, ${maxHeight})` }
          : { left: 0, top: 0 }),
      }}
      onKeyDown={(event) => {
        rest.onKeyDown?.(event);
        if (event.key !== "Tab") moveBetweenRows(event);
        else if (holdsTab) holdTab(event.nativeEvent, event.currentTarget);
        else {
          returnFocus(trigger);
          onClose();
        }
      }}
      className={classNames(
        "fixed z-float overflow-y-auto rounded-card border border-hairline-strong bg-elev p-1 text-body text-ink shadow-float",
        className,
      )}
    >
      <FieldContext value={null}>{children}</FieldContext>
    </div>,
    document.body,
  );
}
