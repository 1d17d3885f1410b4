import { TIME_LOGGED } from "../../../common/time/time-log.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { refusalCause } from "../../kit/refusal-cause.js";
import { showToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";

/**
 * Handles the refusal of time that was already logged, by itself or in another window. Notifies the user, and the
 * caller continues as if it had worked. Throws every other error.
 */
export function orLoggedAlready(slug: string, cardId: string): (error: unknown) => void {
  return (error) => {
    if (!refusalCause(error, TIME_LOGGED)) throw error;
    showToast(errorSentence(error), "warn", { sticky: true, ...aboutCard(slug, cardId) });
  };
}
