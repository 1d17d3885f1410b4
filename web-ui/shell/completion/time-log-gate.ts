import { useCallback } from "react";
import { withPeriod } from "../../../common/with-period.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../page-cache.js";
import { needsManualTimeLog } from "../session-actions.js";
import { useCardTimeDestinations } from "../session-procedures.js";
import { timeLogName } from "./completing.js";

type Destinations = RpcOutputs["time"]["cardDestinations"];

/** The fields of a card that are needed to decide whether to ask for its time, and to notify the user about it. */
export interface TimedCard {
  id?: string;
  marrowbyIssueKey?: string | null;
  title?: string;
}

export interface GateDecision {
  /** Whether to ask for the card's time before completing it. */
  open: boolean;
  /** Why the card's time won't be logged although the user may expect it. Null if there is no such reason. */
  notLogged: string | null;
}

/**
 * Decides whether to ask for a card's time. If something can't be checked, the card can still be completed, and the
 * user gets a notice.
 */
export async function timeLogGateDecision(
  fetchDestinations: () => Promise<Destinations>,
  cachedDestinations: () => Destinations | undefined,
  card?: TimedCard | null,
): Promise<GateDecision> {
  let destinations: Destinations;
  try {
    destinations = await fetchDestinations();
  } catch (error) {
    const cached = cachedDestinations();
    const hasNoTracker =
      cached &&
      !cached.configUnreadable &&
      !cached.withTicket.destination &&
      !cached.withoutTicket.destination;
    const reason = `the time destination check failed: ${errorSentence(error)}`;
    return { open: false, notLogged: hasNoTracker ? null : reason };
  }
  if (destinations.configUnreadable) {
    const reason = "the server's config.json could not be read, so no time tracker was found";
    return { open: false, notLogged: reason };
  }
  const withTicket = needsManualTimeLog(destinations, { marrowbyIssueKey: "any" });
  if (!card && withTicket !== needsManualTimeLog(destinations, {})) {
    const reason = "the card had not loaded, so whether it has a Marrowby ticket was not known";
    return { open: false, notLogged: reason };
  }
  const open = needsManualTimeLog(destinations, card ?? {});
  return { open, notLogged: open ? null : destinations.marrowbyUnknown };
}

/**
 * Returns whether to ask for a card's time before completing it. Notifies the user at once if that time won't be
 * logged.
 */
export async function mustLogTime(slug: string, card?: TimedCard | null): Promise<boolean> {
  const { cardDestinations } = pageCache.time;
  const { open, notLogged } = await timeLogGateDecision(
    // Load the destinations each time, because the setting may have been changed in another window, and the server uses
    // the stored one.
    () => cardDestinations.fetch({ slug }, { staleTime: 0 }),
    () => cardDestinations.getData({ slug }),
    card,
  );
  if (notLogged) {
    console.warn(`[time] Completed ${slug} card without the Log Time dialog: ${notLogged}`);
    const reason = withPeriod(`This card's time was not logged: ${notLogged}`);
    showToast(`${reason} Log it with Log time on the Done card.`, "warn", {
      sticky: true,
      key: card?.id && timeLogName(card.id),
      about: card?.title,
    });
  }
  return open;
}

/**
 * Whether the card has time that must still be logged. False if nobody has worked on the card, or if its time was
 * already handled. True if that isn't known.
 */
export async function hasOpenTime(slug: string, cardId: string): Promise<boolean> {
  const time = await server.time.openTime.query({ slug, cardId }).catch(() => null);
  return time?.isWaiting ?? true;
}

/**
 * Returns `mustLogTime` for a board. Also keeps the board's time destinations loaded, for the case that a later check
 * fails.
 */
export function useAutoTimeLogGate(slug: string): (card?: TimedCard | null) => Promise<boolean> {
  useCardTimeDestinations(slug);
  return useCallback((card) => mustLogTime(slug, card), [slug]);
}
