import { wait } from "../../lib/wait.js";
import { CloudError } from "../cloud/cloud-error.js";

export interface RetryOptions {
  attempts?: number;
  /**
   * The delay after the first failure. It doubles with each failure, and varies so that the clients don't all try again
   * at once.
   */
  baseMs?: number;
}

/** Repeats a request to the team cloud after a temporary failure. Only for requests that can safely run twice. */
export async function retryTransient<T>(
  call: () => Promise<T>,
  { attempts = 5, baseMs = 400 }: RetryOptions = {},
): Promise<T> {
  for (let failures = 0; ; failures++) {
    try {
      return await call();
    } catch (error) {
      if (failures + 1 >= attempts || !isTransient(error)) throw error;
      await wait(Math.round(baseMs * 2 ** failures * (0.5 + Math.random())));
    }
  }
}

const PASSING_STATUS = [429, 502, 503, 504];
const PASSING_REASON = /overloaded|queued for too long|too many requests|timeout|ECONNRESET|socket hang up/i;
const DROPPED_CONNECTION = ["ECONNRESET", "UND_ERR_SOCKET"];

function isTransient(error: unknown): boolean {
  if (!(error instanceof CloudError)) return false;
  const { status, message, networkCode = "" } = error;
  if (status === 0) return DROPPED_CONNECTION.includes(networkCode);
  // Check the message only for server errors. In other refusals, such words may be from a project's name.
  return PASSING_STATUS.includes(status) || (status >= 500 && PASSING_REASON.test(message));
}
