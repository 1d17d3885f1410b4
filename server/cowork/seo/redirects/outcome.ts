import { exactDestination } from "./normalise-url.js";
import type { RedirectRule } from "./rule.js";

/** What an address does or should do: lead to a page, or report that its page is gone. */
export interface Outcome {
  /** The destination, as `exactDestination` returns it. Empty if the page is gone. */
  end: string;
  code: number;
}

/**
 * Returns what an address should do. Null if it should no longer redirect visitors, "as it is" if the user still has to
 * decide.
 */
export type OutcomeOf = (source: string) => Outcome | null | "as it is";

export const outcomeOfRule = (
  { destination, written = destination, code }: RedirectRule,
  host: string | null,
) => ({
  end: destination && exactDestination(written, host),
  code,
});
