/*
 * Words the failure of a ticket to follow its card, and prefers the most specific reason that
 * Marrowby's error carries.
 */
import { errorMessage } from "../../lib/log.js";
import { firstFieldError, MarrowbyError, TOKEN_REFUSED } from "./marrowby-error.js";

/** Explains why a ticket didn't follow its card. */
export function moveFailureMessage(key: string, status: string, error: unknown): string {
  const start = `Marrowby ticket ${key} did not move to ${status}:`;
  if (!(error instanceof MarrowbyError)) return `${start} ${errorMessage(error)}`;
  const { current_status: current } = error.errors;
  if (error.status === 409 && typeof current === "string") {
    return `Marrowby ticket ${key} stayed in ${current}: the workflow has no path to ${status}.`;
  }
  if (error.status === 401) return `${start} ${TOKEN_REFUSED}`;
  // With errors { status: ["Unknown status"] } the reason is "Unknown status"; without any field
  // message it is the error's own.
  return `${start} ${firstFieldError(error.errors, "status") ?? error.message}`;
}
