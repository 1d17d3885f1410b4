/*
 * Draws a "?" button that opens and closes a panel with the sign, the label and the meaning of
 * each status. Signs come from `StatusSign` and labels from `coworkStatusLabels`, which
 * `StatusMark` uses for the rows too, so a change to either reaches the rows and this key
 * together. Only the meanings are written here.
 */
import { useRef, useState } from "react";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { type CoworkStatus, coworkStatusLabels } from "../../shell/cowork/cowork-status.js";
import { StatusSign } from "./status-mark.js";

/**
 * The type demands a text for every status, so a new status doesn't compile until it is explained
 * here. The order matters as well: object keys like these keep the order in which they are
 * written, and the panel lists them that way. Moving an entry moves its line in the panel.
 */
const meanings: Record<CoworkStatus, string> = {
  "needs-you": "Waiting on a person: ready to review, or a task that stopped and needs a decision.",
  running: "Still in progress. Nothing for you to do yet.",
  stalled: "It was paused or interrupted. Open it to continue.",
  done: "Finished and dealt with: completed, sent, or exported.",
  failed: "The run errored. Open it to see why.",
};
/** All statuses in the order of `meanings`, which starts with those that the user is most likely to look for. */
const statuses = Object.keys(meanings).filter((key): key is CoworkStatus =>
  Object.hasOwn(coworkStatusLabels, key),
);

/** A "?" button that explains the status marks in the rows. */
export function StatusKey() {
  // Handed to the panel as its trigger, so the panel knows which element it belongs to.
  const button = useRef<HTMLButtonElement>(null);
  // Changed from two sides: the button toggles it, and the panel sets it to false through
  // `onClose`. The panel exists only while this is true, and `aria-expanded` follows it.
  const [isOpen, setOpen] = useState(false);
  // Button and panel are siblings. If the panel were inside the button, each click in it would
  // bubble up to the toggle and close it.
  return (
    <>
      <button
        ref={button}
        type="button"
        aria-label="What do these statuses mean?"
        title="What do these statuses mean?"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex size-6 shrink-0 items-center justify-center rounded-control text-muted transition-colors hover:bg-surface-2 hover:text-ink"
      >
        <span className="flex size-4 items-center justify-center rounded-pill border border-hairline-strong text-label leading-none">
          ?
        </span>
      </button>
      {isOpen && (
        <FloatingPanel
          role="dialog"
          aria-label="Status key"
          trigger={button}
          onClose={() => setOpen(false)}
          className="w-72 max-w-[calc(100vw-1rem)]"
        >
          <div className="flex flex-col gap-2.5 p-2">
            <h3 className="font-semibold">Status key</h3>
            <dl className="flex flex-col gap-2.5">
              {statuses.map((status) => (
                <div key={status} className="grid grid-cols-[0.875rem_1fr] gap-x-2">
                  <dt className="contents font-medium">
                    <span className="flex h-5 items-center">
                      <StatusSign status={status} />
                    </span>
                    {coworkStatusLabels[status]}
                  </dt>
                  <dd className="col-start-2 text-label text-muted">{meanings[status]}</dd>
                </div>
              ))}
            </dl>
            <p className="border-t border-hairline pt-2 text-label text-muted">
              Chats handed off to a task follow that task, so this reflects where the work actually is — not
              just that it was sent.
            </p>
          </div>
        </FloatingPanel>
      )}
    </>
  );
}
