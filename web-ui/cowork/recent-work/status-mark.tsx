/*
 * Draws a status in colour, either as a word or as a symbol. `StatusMark` is the complete form
 * with a label, and it leaves the symbol to `StatusSign`, which the status key also uses alone.
 * Both take their colour from `statusTones`.
 */
import { classNames } from "../../kit/class-names.js";
import { Spinner } from "../../kit/loading.js";
import { StatusDot } from "../../kit/status-dot.js";
import { type Tone, toneTextClasses } from "../../kit/tone.js";
import { type CoworkStatus, coworkStatusLabels } from "../../shell/cowork/cowork-status.js";

/**
 * "needs-you" and "stalled" share a tone, so colour alone can't tell them apart and the label has
 * to.
 */
export const statusTones: Record<CoworkStatus, Tone> = {
  "needs-you": "warn",
  stalled: "warn",
  running: "accent",
  done: "done",
  failed: "blocked",
};

/** Shows an item's status: in words if the user has to act, otherwise as a symbol. */
export function StatusMark({ status, className }: { status: CoworkStatus; className?: string }) {
  const label = coworkStatusLabels[status];
  // The same three statuses pass the "needs-you" filter in `work-filters.ts`.
  const isTold = status === "needs-you" || status === "stalled" || status === "failed";
  return (
    <span
      title={label}
      className={classNames(
        "flex shrink-0 items-center gap-1.5 text-label",
        toneTextClasses[statusTones[status]],
        className,
      )}
    >
      {!isTold && <StatusSign status={status} />}
      <span className={isTold ? undefined : "sr-only"}>{label}</span>
    </span>
  );
}

/**
 * Hidden from screen readers, so whoever draws it must put the label next to it as text.
 */
export function StatusSign({ status }: { status: CoworkStatus }) {
  return (
    <span
      aria-hidden="true"
      className={classNames("flex w-3.5 justify-center", toneTextClasses[statusTones[status]])}
    >
      {status === "running" ? <Spinner className="size-3!" /> : <StatusDot tone={statusTones[status]} />}
    </span>
  );
}
