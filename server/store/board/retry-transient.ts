import { errorCode } from "../../lib/file-error.js";
import { wait } from "../../lib/wait.js";

export interface RetryOptions {
  attempts?: number;
  /** Doubles with each failure, and varies, so that many clients don't return in step. */
  baseMs?: number;
}

/** Repeats a call that failed for a reason that passes by itself. Only for what may be done twice. */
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
const PASSING_STATUS_IN_WORDS = /\b(429|502|503|504)\b/;
const PASSING_REASON = /overloaded|queued for too long|too many requests|timeout|ECONNRESET|socket hang up/i;
const DROPPED_CONNECTION = ["ECONNRESET", "UND_ERR_SOCKET"];

function isTransient(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const status = "status" in error && typeof error.status === "number" ? error.status : undefined;
  // A refusal stays one, whatever words the project's name brings into its message.
  if (status !== undefined) {
    return PASSING_STATUS.includes(status) || (status >= 500 && PASSING_REASON.test(error.message));
  }
  return (
    PASSING_REASON.test(error.message) ||
    PASSING_STATUS_IN_WORDS.test(error.message) ||
    DROPPED_CONNECTION.includes(errorCode(error.cause) ?? "")
  );
}
