import { classNames } from "./class-names.js";
import { type Tone, toneFillClasses } from "./tone.js";

/** A dot in the colour of a state. Screen readers skip it, because the state must also be next to it as text. */
export function StatusDot({
  tone,
  pulse = false,
  className,
}: {
  tone: Tone;
  pulse?: boolean;
  className?: string;
}) {
  return (
    <span
      aria-hidden="true"
      className={classNames(
        "inline-block size-1.5 shrink-0 rounded-pill",
        toneFillClasses[tone],
        pulse && "motion-safe:animate-pulse",
        className,
      )}
    />
  );
}
