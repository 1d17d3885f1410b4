import { exactDestination } from "./normalise-url.js";
import type { RedirectRule } from "./rule.js";

/** What an address does or should do: lead somewhere, or say that it is gone. */
export interface Outcome {
  /** As `exactDestination` has it. Empty where the page is gone. */
  end: string;
  code: number;
}

/** Null for an address that is to do nothing any more. */
export type OutcomeOf = (source: string) => Outcome | null | "as it is";

export const outcomeOfRule = (
  { destination, written = destination, code }: RedirectRule,
  host: string | null,
) => ({
  end: destination && exactDestination(written, host),
  code,
});
