/*
 * Renders a named panel that slides down into view from its top edge, and slides back up once
 * `isClosing` is true. Closing takes two steps: `onClose` asks the parent to close, the parent
 * then sets `isClosing`, and `onClosed` reports the end of the animation. The parent must keep the
 * drawer mounted until then, or the slide is cut short.
 */
import { type CSSProperties, type ReactNode, useEffectEvent, useLayoutEffect, useRef } from "react";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { ownEvent } from "../../kit/own-events.js";

const SLIDE_MS = 160;
const EASING = "cubic-bezier(0.2, 0, 0, 1)";

interface UtilityDrawerProps {
  name: string;
  /** Shown in the drawer's header. */
  actions?: ReactNode;
  position: CSSProperties;
  isClosing: boolean;
  onClose: () => void;
  /** Called when the closing animation has ended. */
  onClosed: () => void;
  children: ReactNode;
}

export function UtilityDrawer(props: UtilityDrawerProps) {
  const { name, actions, position, isClosing, onClose, children } = props;
  const sheet = useRef<HTMLDivElement>(null);
  // Calls the newest `onClosed` prop without making it a dependency of the effect, so a new
  // function from the parent doesn't restart the animation.
  const onClosed = useEffectEvent(() => props.onClosed());
  // A layout effect starts the animation before the browser paints. Otherwise the drawer could
  // flash in its final place before it slides in.
  useLayoutEffect(() => {
    const away = matchMedia("(prefers-reduced-motion: reduce)").matches
      ? { opacity: 0 }
      : { translate: "0 -100%" };
    // The empty keyframe stands for the element's own style, so one `away` frame serves both
    // directions. "forwards" keeps a closed drawer out of sight after its 160 ms, until the parent
    // removes it.
    const animation = sheet.current?.animate(isClosing ? [{}, away] : [away, {}], {
      duration: SLIDE_MS,
      easing: EASING,
      fill: isClosing ? "forwards" : "none",
    });
    if (animation && isClosing) animation.onfinish = onClosed;
    // A cancelled animation doesn't call `onfinish`, so a drawer that is opened again while it
    // closes isn't reported as closed.
    return () => animation?.cancel();
  }, [isClosing]);

  return (
    <section
      aria-label={name}
      // Keeps a terminal that loads later from taking the focus.
      data-drawer
      style={position}
      inert={isClosing}
      onKeyDown={ownEvent((event) => {
        // While text is being composed with an input method, Escape belongs to the composition and
        // must not close the drawer.
        if (event.key !== "Escape" || event.defaultPrevented || event.nativeEvent.isComposing) return;
        event.preventDefault();
        // Repeats from a held key are consumed too, but don't ask to close again.
        if (!event.repeat) onClose();
      })}
      // Clips the drawer at its top edge, so that it seems to slide out from under the bar above.
      className="absolute z-21 [clip-path:inset(0_-3rem_-3rem)]"
    >
      <div
        ref={sheet}
        className="flex h-full flex-col rounded-b-card border border-t-0 border-hairline-strong bg-surface-1 pt-6 shadow-float"
      >
        <header className="flex h-9 shrink-0 items-center gap-2 border-b border-hairline pr-1.5 pl-3">
          <h2 className="font-medium">{name}</h2>
          <div className="flex min-w-0 flex-1 items-center gap-2">{actions}</div>
          <IconButton label={`Close ${name}`} size="sm" onClick={onClose}>
            <Icon name="close" className="size-3" />
          </IconButton>
        </header>
        {children}
      </div>
    </section>
  );
}
