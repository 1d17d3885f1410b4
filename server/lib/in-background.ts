import { logFailure } from "./log.js";

/** For what follows from a change without being a part of it: nobody waits, and the answer doesn't depend on it. */
export function inBackground(tag: string, what: string, work: Promise<unknown>): void {
  work.catch((error: unknown) => logFailure(tag, what, error));
}
