import type { ReactNode } from "react";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Failure } from "../../kit/failure.js";
import { Modal } from "../../kit/modal.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { type Asked, readAsked } from "./asked.js";
import { JobProgress } from "./job-progress.js";
import { jobViewOf, type LiveJob } from "./job-view.js";

interface JobResultFrameProps {
  title: string;
  item: CoworkItem;
  onClose: () => void;
  live: LiveJob;
  /** An extra sentence that is shown while the run continues, for example why it takes minutes. */
  note?: string | undefined;
  actions?: ReactNode;
  /** Opens the form again with the request of the failed run. */
  onTryAgain?: (asked: Asked) => void;
  children: ReactNode;
}

/** The dialog of a long run: its progress, its errors and its result. */
export function JobResultFrame(props: JobResultFrameProps) {
  const { title, item, onClose, live, note, actions, onTryAgain, children } = props;
  const { isRunning, lost, problem } = jobViewOf(item, live);
  const tryAgain = async () => {
    const asked = await readAsked(item);
    if (asked) onTryAgain?.(asked);
  };
  // Also check the run itself, because it reports a failure before the list of items does.
  const hasFailed = item.status === "failed" || live.data?.status === "failed" || lost !== null;
  const footer = (
    <DialogFooter onCancel={onClose} cancelLabel="Close">
      {actions}
      {onTryAgain && hasFailed && (
        <Button type="button" variant="primary" onClick={() => void tryAgain()}>
          Try again
        </Button>
      )}
    </DialogFooter>
  );
  const seconds = live.data && Math.round(live.data.elapsedMs / 1000);
  const running = seconds === undefined ? "Still running." : `Running for ${seconds}s.`;
  return (
    <Modal open title={title} size="xl" onClose={onClose} footer={footer}>
      <div className="flex flex-col gap-5">
        {isRunning && (
          <JobProgress live={live}>
            {[running, note, "This updates itself, and closing it changes nothing."]
              .filter(Boolean)
              .join(" ")}
          </JobProgress>
        )}
        {lost && (
          <p role="status" className="text-warn">
            {lost}
          </p>
        )}
        <Failure>{problem}</Failure>
        {children}
      </div>
    </Modal>
  );
}
