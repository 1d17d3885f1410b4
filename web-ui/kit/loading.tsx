import { classNames } from "./class-names.js";

/** A placeholder with the shape of the content that is loading, so that nothing jumps. `className` sets its size. */
export function Skeleton({ className }: { className?: string }) {
  return (
    <div
      aria-hidden="true"
      className={classNames("relative overflow-hidden rounded-control bg-surface-2", className)}
    >
      <div className="absolute inset-0 -translate-x-full bg-linear-to-r from-transparent via-hairline to-transparent motion-safe:animate-sweep" />
    </div>
  );
}

/** The spinner also turns for users who prefer reduced motion, because it shows that something is happening. */
export function Spinner({ className }: { className?: string }) {
  return (
    <span
      role="status"
      aria-label="Loading"
      className={classNames(
        "inline-block size-3.5 shrink-0 animate-spin rounded-pill border-2 border-current border-r-transparent",
        className,
      )}
    />
  );
}
