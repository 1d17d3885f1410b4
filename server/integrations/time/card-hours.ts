import { TIME_LOGGED } from "../../../common/time/time-log.js";
import { TIME_TRACKERS, type TimeDestination } from "../../../common/time/trackers.js";
import type { TimedCard } from "../../agents/context.js";
import { type HoursRecord, loggedAlready } from "../../agents/hours-record.js";
import { RpcError } from "../../lib/rpc-error.js";
import { type CardTimes, changeCardTimes, readCardTimes } from "../../store/sessions/card-times.js";
import { removeNotice } from "../tickets/notices.js";
import { markAgentRunLogged, readAgentRun } from "./agent-runs.js";
import type { TimeAutoLogNeeds } from "./log-done-card.js";
import { type KnownWork, type WorkSpan, workSpanOf } from "./work-span.js";

export interface CardNeeds extends Pick<TimeAutoLogNeeds, "board" | "sessions"> {
  /** Call this before a card's time is measured, because this computer may have slept since the last check. */
  look(slug: string, card: TimedCard): Promise<void>;
}

export async function knownWork(needs: CardNeeds, slug: string, cardId: string): Promise<KnownWork> {
  const [session, run, times] = await Promise.all([
    needs.sessions(slug).then((sessions) => sessions.get(cardId)),
    readAgentRun(slug, cardId),
    readCardTimes(slug, cardId),
  ]);
  return { session, run, times };
}

/**
 * Measures a card's time that isn't logged yet. Also works if the card can't be read, because the team cloud may not be
 * reachable.
 */
export async function spanOfCard(needs: CardNeeds, slug: string, cardId: string): Promise<WorkSpan> {
  const card = await needs
    .board(slug)
    .then((board) => board.getCard(cardId))
    .catch(() => null);
  return measureCard(needs, slug, card ?? { id: cardId });
}

export async function measureCard(needs: CardNeeds, slug: string, card: TimedCard): Promise<WorkSpan> {
  await needs.look(slug, card);
  return workSpanOf(card, await knownWork(needs, slug, card.id), new Date());
}

interface HoursOfCard {
  slug: string;
  cardId: string;
  /**
   * When the card's time was last logged, as far as the user knows; null for never. If undefined, this isn't checked.
   */
  loggedAt?: string | null | undefined;
  /** The time to log. Defaults to all open time. */
  span?: WorkSpan;
}

/** Returns the record of a card's hours, for the code that logs them. */
export function cardHours(
  needs: CardNeeds,
  { slug, cardId, loggedAt, span: given }: HoursOfCard,
): HoursRecord {
  const measure = async () => given ?? (await spanOfCard(needs, slug, cardId));
  const change = (edit: (times: CardTimes) => CardTimes) => changeCardTimes(slug, cardId, edit);
  const keep = async (logged: CardTimes["logged"], throughMs: number | undefined) => {
    await change(({ rest, comment }) => ({ throughMs, logged, rest, comment }));
    await removeNotice(slug, cardId, ["time"]);
  };
  return {
    owner: [slug, cardId],
    async read() {
      const { lost, task } = await readCardTimes(slug, cardId);
      return { lost: lost?.entry, task };
    },
    async claim(found) {
      if (found) throw loggedAlready(found, CARDS_TIME);
      const logged = await lastEntry(needs, slug, cardId).catch(() => null);
      if (!logged || loggedAt === undefined || logged.at === loggedAt) return;
      throw logged.isUnsure ? unsureEntry(logged.destination) : loggedAlready(logged.destination, CARDS_TIME);
    },
    async keepTask(task) {
      await change((times) => ({ ...times, task }));
    },
    async noteLost(entry, isUnsure) {
      const { entryId, cardMs, from, clockMs } = await measure();
      const logged = { entryId, destination: entry.tracker, at: new Date().toISOString() };
      const found = { throughMs: cardMs, logged };
      const runMs = from === "agent run" ? clockMs : undefined;
      await change((times) => ({
        ...times,
        lost: { entry, found, runMs, ...(isUnsure && { isUnsure }) },
      }));
    },
    async keepLost() {
      const { lost } = await readCardTimes(slug, cardId);
      if (!lost) return;
      const { found, runMs } = lost;
      if (found.logged && runMs !== undefined) await markAgentRunLogged(slug, cardId, found.logged, runMs);
      await keep(found.logged, found.throughMs);
    },
    async forgetLost() {
      // Check this first, because most cards have no lost entry, and every change takes the file's lock.
      if ((await readCardTimes(slug, cardId)).lost) await change(({ lost: _, ...times }) => times);
    },
    async markLogged(destination) {
      const { from, entryId, cardMs, clockMs } = await measure();
      const logged = { entryId, destination, at: new Date().toISOString() };
      // Mark the agent's run first. If this process ends before the next line, the run still shows that its time was
      // logged.
      if (from === "agent run") await markAgentRunLogged(slug, cardId, logged, clockMs);
      await keep(logged, cardMs);
      if (from === "session") await (await needs.sessions(slug)).setTimeLogged(cardId, logged);
    },
  };
}

const CARDS_TIME = "this card's time";

/**
 * Returns the card's last entry, even if it is from an earlier session or run, because the user's form may be that old.
 */
async function lastEntry(
  needs: CardNeeds,
  slug: string,
  cardId: string,
): Promise<CardTimes["logged"] | null> {
  return (await readCardTimes(slug, cardId)).logged ?? (await spanOfCard(needs, slug, cardId)).loggedBefore;
}

/** The error for an entry that an earlier version noted as unsure. */
function unsureEntry(tracker: TimeDestination): RpcError {
  const sentence = `${TIME_TRACKERS[tracker]} may have this card's time already: it did not answer an earlier try. Look there first.`;
  return new RpcError("CONFLICT", sentence, { type: TIME_LOGGED });
}
