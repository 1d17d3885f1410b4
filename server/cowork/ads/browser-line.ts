import { waitingLine } from "../../../common/ads/waiting.js";
import { untilServerStops } from "../../lib/process/until-server-stops.js";

/*
 * The profile in which the user is signed in to Google takes one browser at a time. Whoever needs it stands in line
 * here.
 */

export interface BrowserUse {
  /** As those who wait for it are told, such as "the review of Acme". */
  what: string;
  /** Long work, which waits for its turn. Nothing else waits for that: it is refused at once. */
  isJob: boolean;
  /** Hears whose turn it is, as long as it waits. */
  onWait?(what: string): void;
  onTurn?(): void;
}

interface Place extends BrowserUse {
  begin(): void;
}

const line: Place[] = [];

/** Refuses what somebody looks at while long work has the browser, or waits for it. */
export class BrowserBusyError extends Error {
  constructor(what: string) {
    super(`Google Ads is busy with ${what}. Try again when that is done.`);
  }
}

/** Work that tells whoever follows it how it stands. */
export function jobInLine(what: string, begins: string, report: (line: string) => void): BrowserUse {
  return {
    what,
    isJob: true,
    onWait: (other) => report(waitingLine(other)),
    onTurn: () => report(begins),
  };
}

export async function inBrowserTurn<T>(use: BrowserUse, task: (stop: AbortSignal) => Promise<T>): Promise<T> {
  const job = line.find(({ isJob }) => isJob);
  if (job && !use.isJob) throw new BrowserBusyError(job.what);
  return untilServerStops(undefined, async (stop) => {
    const place: Place = { ...use, begin: () => undefined };
    const before = line[0];
    line.push(place);
    try {
      if (before) {
        await new Promise<void>((resolve) => {
          place.begin = resolve;
          stop.addEventListener("abort", () => resolve(), { once: true });
          use.onWait?.(before.what);
        });
      }
      if (stop.aborted) throw new Error("The server stopped before this could begin.");
      use.onTurn?.();
      return await task(stop);
    } finally {
      leave(place);
    }
  });
}

function leave(place: Place): void {
  const hadTurn = line[0] === place;
  line.splice(line.indexOf(place), 1);
  if (!hadTurn) return;
  const [next, ...waiting] = line;
  if (!next) return;
  next.begin();
  for (const { onWait } of waiting) onWait?.(next.what);
}
