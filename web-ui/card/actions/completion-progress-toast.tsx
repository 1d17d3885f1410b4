/*
 * Asks the server again and again which step a card's completion has reached, and shows it in a
 * box above the bar with the seconds since it began. The exported component only decides whether
 * the inner one is mounted, so the polling and the clock run just while a completion is active.
 */
import { useEffect, useRef, useState } from "react";
import { Spinner } from "../../kit/loading.js";
import { useNoticesAbove } from "../../kit/notices-above.js";
import { rpc } from "../../kit/rpc.js";

export interface CompletionProgressToastProps {
  /**
   * Only displayed. The progress is asked for by taskId alone.
   */
  slug: string;
  taskId: string;
  active: boolean;
}

const POLL_MS = 700;
const SECOND_MS = 1000;

/** Shows the current step of a completion, because it can take minutes. */
export function CompletionProgressToast({ active, ...rest }: CompletionProgressToastProps) {
  return active ? <Progress {...rest} /> : null;
}

function Progress({ slug, taskId }: Omit<CompletionProgressToastProps, "active">) {
  // A failed request isn't retried, because the next poll follows soon anyway. With gcTime 0 the
  // last answer is dropped on unmount, so a later completion doesn't begin with an old step.
  const { data } = rpc.session.completionProgress.useQuery(
    { taskId },
    { refetchInterval: POLL_MS, retry: false, gcTime: 0 },
  );
  // Ignore a completion that has ended, because the server reports the previous one until this one begins.
  const progress = data?.done ? null : data;
  // Kept as state so that the seconds advance even while the step stays the same.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), SECOND_MS);
    return () => clearInterval(timer);
  }, []);
  // With startedAt 10_000 and now 12_700 this gives 2. It can be negative while the clock's last
  // tick is older than startedAt, so the text below shows only values above 0.
  const seconds = progress ? Math.floor((now - progress.startedAt) / SECOND_MS) : 0;
  const box = useRef<HTMLDivElement>(null);
  useNoticesAbove(box);
  return (
    <div
      ref={box}
      role="status"
      aria-live="polite"
      className="absolute right-4 bottom-full mb-2 z-tour flex w-80 animate-rise items-start gap-3 rounded-card border border-hairline-strong bg-elev p-4 shadow-float"
    >
      <Spinner className="mt-0.75" />
      <div className="min-w-0">
        <p className="font-medium">Completing this card</p>
        <p className="wrap-anywhere">{progress?.step ?? "Completing…"}</p>
        <p className="mt-1 text-label text-muted">
          {seconds > 0 && `${seconds}s. `}
          The repository's own checks and the network can take a while.
        </p>
        <p className="mt-1 truncate font-mono text-label text-faint">{`${slug} · ${taskId}`}</p>
      </div>
    </div>
  );
}
