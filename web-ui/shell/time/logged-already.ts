import { TIME_LOGGED } from "../../../common/time/time-log.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { refusalCause } from "../../kit/refusal-cause.js";
import { showToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";

/** Time that was logged by itself or in another window is logged: that is told, and holds up nothing. */
export function orLoggedAlready(slug: string, cardId: string): (error: unknown) => void {
  return (error) => {
    if (!refusalCause(error, TIME_LOGGED)) throw error;
    showToast(errorSentence(error), "warn", { sticky: true, ...aboutCard(slug, cardId) });
  };
}
