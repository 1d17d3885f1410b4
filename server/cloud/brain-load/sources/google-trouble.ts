import { isObject } from "../../../../common/json.js";

/** What the user can put right by connecting Google. */
const SIGN_IN_TROUBLES: readonly unknown[] = ["not-connected", "reauth-required"];

/** The word for a failure in the records of a run. */
export function failureReason(error: unknown): string {
  const { status, rateLimited } = factsOf(error);
  if (rateLimited) return "rate-limited";
  if (status > 0) return `http-${status}`;
  const { code } = Object(error);
  return SIGN_IN_TROUBLES.includes(code) ? code : "read-error";
}

/**
 * The same for something that could not be read. Whether that or Google was at fault, a small question about the same
 * thing tells: without an answer it has nothing to do with the thing, which then waits for a better time.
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

/** Google has looked at the request and wants none of it. */
export function isRefusal(error: unknown): boolean {
  const { status, rateLimited } = factsOf(error);
  return !rateLimited && status > 0 && status < 500 && status !== 401 && status !== 408;
}

function factsOf(error: unknown): { status: number; rateLimited: boolean } {
  const { status, rateLimited } = isObject(error) ? error : {};
  return { status: typeof status === "number" ? status : 0, rateLimited: rateLimited === true };
}
