import type { ReactNode } from "react";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { DialogFooter } from "../dialog-footer.js";
import { jobViewOf, type LiveJob } from "./job-view.js";

interface JobResultFrameProps {
  title: string;
  item: CoworkItem;
  onClose: () => void;
  live: LiveJob;
  /** Said while it runs, before the last sentence. */
  note?: string | undefined;
  actions?: ReactNode;
  children: ReactNode;
}

/** A long run: how far it is, what went wrong, and what has come of it. */
export function JobResultFrame(props: JobResultFrameProps) {
  const { title, item, onClose, live, note, actions, children } = props;
  const { isRunning, lost, problem } = jobViewOf(item, live);
  const footer = (
    <DialogFooter>
      {actions}
      <Button type="button" variant="primary" onClick={onClose}>
        Close
      </Button>
    </DialogFooter>
  );
  const seconds = live.data && Math.round(live.data.elapsedMs / 1000);
  const running = seconds === undefined ? "Still running." : `Running for ${seconds}s.`;
  return (
    <Modal open title={title} size="xl" onClose={onClose} footer={footer}>
      <div className="flex flex-col gap-5">
        {isRunning && (
          <div className="flex flex-col gap-2">
            {live.data && live.data.progress.length > 0 && (
              <p className="whitespace-pre-wrap wrap-anywhere text-muted">{live.data.progress.join("\n")}</p>
            )}
            <p className="flex items-baseline gap-2">
              <Spinner />
              <span>
                {[running, note, "This updates itself, and closing it changes nothing."]
                  .filter(Boolean)
                  .join(" ")}
              </span>
            </p>
          </div>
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
