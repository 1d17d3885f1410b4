import { logFailure } from "./log.js";

/** Runs work that follows from a change but isn't part of it. Nobody waits for it, and a failure is only logged. */
export function inBackground(tag: string, what: string, work: Promise<unknown>): void {
  work.catch((error: unknown) => logFailure(tag, what, error));
}
