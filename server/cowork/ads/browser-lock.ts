import { waitingLine } from "../../../common/ads/waiting.js";
import { untilServerStops } from "../../lib/process/until-server-stops.js";

/*
 * Only one browser at a time can use the profile in which the user is signed in to Google. Tasks that need it queue
 * here.
 */

export interface BrowserUse {
  /** What the browser is used for, such as "the review of Acme". Shown to the user while other tasks wait for it. */
  what: string;
  /**
   * Whether the task takes long. While such a task is running or waiting, quick tasks are refused instead of queued.
   */
  isJob: boolean;
  /**
   * Called when this task has to wait, with the `what` of the task that is using the browser. Called again whenever
   * another task gets the browser first.
   */
  onWait?(what: string): void;
  onTurn?(): void;
}

interface QueuedUse extends BrowserUse {
  begin(): void;
}

const line: QueuedUse[] = [];

/** Thrown for a quick read while long work is using the browser or waiting for it. */
export class BrowserBusyError extends Error {
  constructor(what: string) {
    super(`Google Ads is busy with ${what}. Try again when that is done.`);
  }
}

/** Returns the description of a long task, which tells the user when it has to wait and when it begins. */
export function browserJob(what: string, begins: string, report: (line: string) => void): BrowserUse {
  return {
    what,
    isJob: true,
    onWait: (other) => report(waitingLine(other)),
    onTurn: () => report(begins),
  };
}

export async function withBrowserLock<T>(
  use: BrowserUse,
  task: (stop: AbortSignal) => Promise<T>,
): Promise<T> {
  const job = line.find(({ isJob }) => isJob);
  if (job && !use.isJob) throw new BrowserBusyError(job.what);
  return untilServerStops(undefined, async (stop) => {
    const queued: QueuedUse = { ...use, begin: () => undefined };
    const before = line[0];
    line.push(queued);
    try {
      if (before) {
        await new Promise<void>((resolve) => {
          queued.begin = resolve;
          stop.addEventListener("abort", () => resolve(), { once: true });
          use.onWait?.(before.what);
        });
      }
      if (stop.aborted) throw new Error("The server stopped before this could start.");
      use.onTurn?.();
      return await task(stop);
    } finally {
      leave(queued);
    }
  });
}

function leave(queued: QueuedUse): void {
  const hadTurn = line[0] === queued;
  line.splice(line.indexOf(queued), 1);
  if (!hadTurn) return;
  const [next, ...waiting] = line;
  if (!next) return;
  next.begin();
  for (const { onWait } of waiting) onWait?.(next.what);
}
