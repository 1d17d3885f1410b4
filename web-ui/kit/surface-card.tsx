import type { HTMLAttributes, Ref } from "react";
import { classNames } from "./class-names.js";
import { ownEvent } from "./own-events.js";
import { type Tone, toneFillClasses } from "./tone.js";

/**
 * A stripe at the left edge of its positioned parent, whose colour shows a state. The parent must also name the state.
 */
export function ToneStripe({ tone, pulse = false }: { tone: Tone; pulse?: boolean }) {
  return (
    // The outer element follows the parent's rounded corners, and the inner one sets the stripe's width.
    <span
      aria-hidden="true"
      className="pointer-events-none absolute inset-0 overflow-hidden rounded-[inherit]"
    >
      <span
        className={classNames(
          "absolute inset-y-0 left-0 w-0.5",
          toneFillClasses[tone],
          pulse && "motion-safe:animate-pulse",
        )}
      />
    </span>
  );
}

export interface SurfaceCardProps extends HTMLAttributes<HTMLDivElement> {
  tone?: Tone;
  pulse?: boolean;
  interactive?: boolean;
  ref?: Ref<HTMLDivElement>;
}

export function SurfaceCard(props: SurfaceCardProps) {
  const { tone, pulse, interactive = true, className, children, ...rest } = props;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: callers give the role along with the handlers.
    <div
      {...rest}
      onClick={ownEvent(rest.onClick)}
      onDoubleClick={ownEvent(rest.onDoubleClick)}
      onContextMenu={ownEvent(rest.onContextMenu)}
      onKeyDown={ownEvent(rest.onKeyDown)}
      onKeyUp={ownEvent(rest.onKeyUp)}
      onMouseDown={ownEvent(rest.onMouseDown)}
      onPointerDown={ownEvent(rest.onPointerDown)}
      className={classNames(
        "relative rounded-card border border-hairline bg-surface-1 shadow-card",
        interactive && "transition-colors hover:border-muted/40",
        className,
      )}
    >
      {tone && <ToneStripe tone={tone} pulse={pulse} />}
      {children}
    </div>
  );
}

/** Thin lines that move slowly behind an empty area. Fills its positioned parent. */
export function GridBackdrop({ className }: { className?: string }) {
  return (
    <div
      aria-hidden="true"
      className={classNames("pointer-events-none absolute inset-0 overflow-hidden", className)}
    >
      <div className="absolute -inset-[40%] bg-[linear-gradient(var(--color-muted)_1px,transparent_1px),linear-gradient(90deg,var(--color-muted)_1px,transparent_1px)] bg-[size:2.125rem_2.125rem] opacity-20 motion-safe:animate-drift" />
    </div>
  );
}
