import type { HTMLAttributes } from "react";
import { classNames } from "./class-names.js";
import { type Tone, toneBadgeClasses, toneTextClasses } from "./tone.js";

export interface BadgeProps extends HTMLAttributes<HTMLSpanElement> {
  tone?: Tone;
}

/** A short text on a tinted background, in the colours of its tone. */
export function Badge({ tone = "neutral", className, ...rest }: BadgeProps) {
  return (
    <span
      {...rest}
      className={classNames(
        "inline-flex max-w-full shrink-0 items-center gap-1 rounded-pill px-2 py-0.5 text-label font-semibold",
        toneBadgeClasses[tone],
        className,
      )}
    />
  );
}

/** A number whose digits all have the same width, so that its neighbours don't move with each change. */
export function CountBadge({ tone = "neutral", className, ...rest }: BadgeProps) {
  return (
    <span
      {...rest}
      className={classNames(
        "digits inline-flex h-5 min-w-5 shrink-0 items-center justify-center rounded-pill border border-hairline bg-surface-2 px-1.5 text-label font-bold",
        toneTextClasses[tone],
        className,
      )}
    />
  );
}

/** For ids, hashes and branch names. */
export function MonoText({ className, ...rest }: HTMLAttributes<HTMLSpanElement>) {
  return <span {...rest} className={classNames("font-mono text-label text-faint", className)} />;
}
