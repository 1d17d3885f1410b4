import { useState } from "react";
import { errorSentence } from "./error-sentence.js";
import { isServerRefusal, NO_ANSWER } from "./rpc-links.js";

/** As much of a query as is needed here. */
interface Read {
  status: "pending" | "error" | "success";
  error: unknown;
  errorUpdateCount: number;
}

export function readFailureText(error: unknown): string {
  return isServerRefusal(error) ? errorSentence(error) : `${NO_ANSWER} Trying again…`;
}

/** Of Plenara's own server. The list of projects says it, and the polls try again by themselves. */
export const SILENCE = readFailureText(null);

/** For a list to choose from that is empty: why nobody knows what is in it, or the text for one with nothing in it. */
export function emptyListText({ data, error }: { data?: unknown; error: unknown }, text: string): string {
  if (data !== undefined) return text;
  return error ? readFailureText(error) : "Loading…";
}

/**
 * Why there is nothing to show, or nothing newer; null while all is well. The text stays until an answer comes: the
 * cache forgets the error at each new attempt, and it would flicker.
 */
export function useReadFailure({ status, error, errorUpdateCount }: Read): string | null {
  const [kept, keep] = useState<string | null>(null);
  const isTryingAgain = status === "pending" && errorUpdateCount > 0;
  const text = status === "error" ? readFailureText(error) : isTryingAgain ? kept : null;
  if (text !== kept) keep(text);
  return text;
}
