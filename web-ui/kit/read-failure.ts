import { useState } from "react";
import { errorSentence } from "./error-sentence.js";
import { isServerRefusal, NO_ANSWER } from "./rpc-links.js";

/** The part of a query that `useReadFailure` needs. */
interface Read {
  status: "pending" | "error" | "success";
  error: unknown;
  errorUpdateCount: number;
}

export function readFailureText(error: unknown): string {
  return isServerRefusal(error) ? errorSentence(error) : `${NO_ANSWER} Trying again…`;
}

/**
 * The text for when Plenara's own server doesn't respond. The list of projects already shows it then, so the board
 * doesn't repeat it. It needs no "Try again" button, because the polls keep trying.
 */
export const SILENCE = readFailureText(null);

/**
 * Returns what an empty list of options says: why it couldn't be read, that it is loading, or `text` if there are no
 * options.
 */
export function emptyListText({ data, error }: { data?: unknown; error: unknown }, text: string): string {
  if (data !== undefined) return text;
  return error ? readFailureText(error) : "Loading…";
}

/**
 * Returns the reason why a query has nothing to show, or nothing newer. Null if all is well. Keeps the text until a
 * response arrives, because the cache clears the error at each new attempt and the text would flicker.
 */
export function useReadFailure({ status, error, errorUpdateCount }: Read): string | null {
  const [kept, keep] = useState<string | null>(null);
  const isTryingAgain = status === "pending" && errorUpdateCount > 0;
  const text = status === "error" ? readFailureText(error) : isTryingAgain ? kept : null;
  if (text !== kept) keep(text);
  return text;
}
