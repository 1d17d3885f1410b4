import { isObject } from "../../../../common/json.js";

/** Errors that the user can fix by connecting Google. */
const SIGN_IN_TROUBLES: readonly unknown[] = ["not-connected", "reauth-required"];

/** Returns the reason for a failure, as the records of a run store it. */
export function failureReason(error: unknown): string {
  const { status, rateLimited } = factsOf(error);
  if (rateLimited) return "rate-limited";
  if (status > 0) return `http-${status}`;
  const { code } = Object(error);
  return SIGN_IN_TROUBLES.includes(code) ? code : "read-error";
}

/**
 * Like `failureReason`, but for a single item that couldn't be read. If the error doesn't show whether the item or
 * Google is at fault, sends Google a small request about the item. If Google doesn't answer that either, returns
 * "rate-limited", so that the item is tried again later.
 */
export async function reasonForItem(error: unknown, askGoogle: () => Promise<unknown>): Promise<string> {
  const reason = failureReason(error);
  if (reason === "rate-limited" || isRefusal(error)) return reason;
  try {
    await askGoogle();
    return reason;
  } catch (answer) {
    return isRefusal(answer) ? reason : "rate-limited";
  }
}

/**
 * Checks whether Google refused the request itself. Being busy, failing or rejecting the access token doesn't count.
 */
export function isRefusal(error: unknown): boolean {
  const { status, rateLimited } = factsOf(error);
  return !rateLimited && status > 0 && status < 500 && status !== 401 && status !== 408;
}

function factsOf(error: unknown): { status: number; rateLimited: boolean } {
  const { status, rateLimited } = isObject(error) ? error : {};
  return { status: typeof status === "number" ? status : 0, rateLimited: rateLimited === true };
}
