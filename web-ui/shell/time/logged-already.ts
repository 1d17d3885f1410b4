import { TIME_LOGGED } from "../../../common/time/time-log.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { refusalCause } from "../../kit/refusal-cause.js";
import { showToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";

/**
 * Returns a handler for errors of a request that logs time. If the time was already logged, automatically or in another
 * window, it notifies the user, and the caller continues as if it had worked. It throws every other error.
 */
export function orLoggedAlready(slug: string, cardId: string): (error: unknown) => void {
  return (error) => {
    if (!refusalCause(error, TIME_LOGGED)) throw error;
    showToast(errorSentence(error), "warn", { sticky: true, ...aboutCard(slug, cardId) });
  };
}
