import type { ApproveResult } from "../../../common/completion/results.js";
import { withCard } from "../session/card-queue.js";

interface Request {
  /** Equal for requests that want the same. */
  wish: string;
  /** Set when another request has done what this one was to do. */
  outcome?: Promise<ApproveResult>;
}

/** All that were asked for and not answered yet, by card. */
const requests = new Map<string, Set<Request>>();

/**
 * Runs a completion in the card's turn. Asked for twice at once, by a person and by the agent's last hook for
 * instance, it runs once, and both get its answer. Only a request that decided something which the one before did
 * not know of has its own try when that one got stuck.
 */
export async function completeOnce(
  cardId: string,
  wish: string,
  complete: () => Promise<ApproveResult>,
): Promise<ApproveResult> {
  const request: Request = { wish };
  const waiting = requests.get(cardId) ?? new Set();
  requests.set(cardId, waiting.add(request));
  try {
    return await withCard(cardId, async () => {
      if (request.outcome) return request.outcome;
      const outcome = complete();
      const isComplete = await outcome.then(
        ({ ok }) => ok,
        () => false,
      );
      for (const other of waiting) if (isComplete || other.wish === wish) other.outcome ??= outcome;
      return outcome;
    });
  } finally {
    waiting.delete(request);
    if (waiting.size === 0 && requests.get(cardId) === waiting) requests.delete(cardId);
  }
}
