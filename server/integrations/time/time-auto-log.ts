import { DONE_COLUMN } from "../../../common/records/columns.js";
import type { TimeLogged } from "../../../common/records/session.js";
import {
  type ListedEntry,
  type Sending,
  TIME_LOGGED,
  timeLogEntryId,
} from "../../../common/time/time-log.js";
import { TIME_TRACKERS, type TimeDestination } from "../../../common/time/trackers.js";
import type { EntryByHand, OpenCardTime, TimeLogger } from "../../agents/context.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { withNamedLock } from "../../store/named-lock.js";
import {
  type CardTimes,
  changeCardTimes,
  readCardTimes,
  unsettledCards,
} from "../../store/sessions/card-times.js";
import { CardWork } from "../card-work.js";
import { noteOnCard } from "../tickets/note-on-card.js";
import { hasNotice, removeNotice } from "../tickets/notices.js";
import { markAgentRunLogged, readAgentRun, takeAgentRun } from "./agent-runs.js";
import {
  type DoneCard,
  logToMarrowby,
  logToTeamwork,
  NotLoggedError,
  type TimeAutoLogNeeds,
} from "./log-done-card.js";
import { EntryLostError, hasEntry } from "./lost-entry.js";
import { restOrGoOn, takeOffStandstill } from "./own-hours.js";
import {
  noteGivenUp,
  noteTold,
  tellLostAnswer,
  tellOpenTime,
  tellRest,
  tellUnknown,
  tellWaitingComment,
  wasTold,
} from "./tell-open-time.js";
import { chooseTimeDestination, type TimeDestinationFacts } from "./time-settings.js";
import { type KnownWork, spanBeganMs, type WorkSpan, workSpanOf } from "./work-span.js";

type Logged = NonNullable<CardTimes["logged"]>;

interface CardOfProject {
  slug: string;
  cardId: string;
}

/** Logs the time of cards that reach Done, where the user wants that, and tells of hours that nobody has logged. */
export class TimeAutoLog implements TimeLogger {
  private readonly work = new CardWork();

  constructor(private readonly needs: TimeAutoLogNeeds) {}

  /** Returns at once. */
  cardDone(slug: string, board: ProjectBoard, cardId: string): void {
    this.settle(slug, board, cardId, false);
  }

  /** As above, for a card that stands in Done already: maybe a colleague has put it there. Each span counts once. */
  cardFoundDone(slug: string, board: ProjectBoard, cardId: string): void {
    this.settle(slug, board, cardId, true);
  }

  async goOn(slug: string, board: ProjectBoard): Promise<void> {
    for (const cardId of await unsettledCards(slug)) this.settle(slug, board, cardId, false);
  }

  idle(limitMs?: number): Promise<void> {
    return this.work.idle(limitMs);
  }

  logByHand<T>(slug: string, cardId: string, entry: EntryByHand<T>): Promise<T> {
    const { destination, loggedAt, send } = entry;
    return this.alone(slug, cardId, async () => {
      await this.refuseLogged(slug, cardId, loggedAt);
      const sent = await send(this.sending(slug, cardId)).catch(async (error: unknown) => {
        await this.noteFailed(slug, cardId, error).catch(() => undefined);
        throw error;
      });
      // The entry is there: nothing here makes that a failure.
      try {
        await this.keepEntry(slug, cardId, await this.spanOfCard(slug, cardId), { destination });
        await removeNotice(slug, cardId, TIME_NOTICES);
      } catch (error) {
        const what = "logged, but the card was not marked";
        logWarning("time-log", `${slug}/${cardId}: ${what}: ${errorMessage(error)}`);
      }
      return sent;
    });
  }

  assertNotLogged(slug: string, cardId: string, loggedAt: string | null): Promise<void> {
    return this.alone(slug, cardId, () => this.refuseLogged(slug, cardId, loggedAt));
  }

  async openTime(slug: string, cardId: string): Promise<OpenCardTime> {
    const [span, times] = await Promise.all([this.spanOfCard(slug, cardId), readCardTimes(slug, cardId)]);
    const { entryId, startedAt, seconds, loggedBefore: logged, elsewhereMs } = span;
    const loggedAt = (times.logged ?? logged)?.at ?? null;
    const isTakenUpElsewhere = elsewhereMs > A_MOMENT_MS;
    const isOpen = span.from !== "card" && (seconds > 0 || !logged || logged.isUnsure === true);
    const isWaiting = isOpen && (!wasTold(span, times) || (await hasNotice(slug, cardId, "time")));
    return {
      entryId,
      startedAt,
      minutes: Math.round(seconds / 60),
      logged,
      loggedAt,
      isWaiting,
      isTakenUpElsewhere,
    };
  }

  /** Notes that a person does not want to log the card's time: nothing asks for it again. */
  givenUp(slug: string, cardId: string): Promise<void> {
    return this.work.run(slug, cardId, async () => {
      const span = await this.spanOfCard(slug, cardId);
      await noteGivenUp(slug, cardId, span);
      await removeNotice(slug, cardId, TIME_NOTICES);
    });
  }

  takenOver(slug: string, cardId: string, measure: () => Promise<number>): Promise<void> {
    return this.work.run(slug, cardId, async () => {
      const ms = await measure();
      if (ms === 0) return;
      try {
        const session = await (await this.needs.sessions(slug)).get(cardId);
        await changeCardTimes(slug, cardId, (times) => ({
          ...times,
          throughMs: spanBeganMs({ session, times }) + ms,
        }));
      } catch (error) {
        logWarning("time-auto-log", `${slug}/${cardId}: some time may count twice: ${errorMessage(error)}`);
      }
    });
  }

  stoodStill(slug: string, cardId: string, since: number): Promise<void> {
    return this.work.run(slug, cardId, async () => {
      const board = await this.needs.board(slug);
      const card = await board.getCard(cardId);
      if (card) await takeOffStandstill(slug, { card, ...(await this.knownWork(slug, cardId)) }, since);
    });
  }

  cardPut(slug: string, board: ProjectBoard, cardId: string, columnId: string): void {
    const follow = async () => {
      if (!(await this.needs.isShared(slug))) return;
      const session = await (await this.needs.sessions(slug)).get(cardId);
      // Whose hours nobody measures here has none to keep apart.
      if (session) await restOrGoOn({ slug, board, session }, columnId);
    };
    void this.work.run(slug, cardId, follow).catch((error: unknown) => {
      logWarning("time-auto-log", `${slug}/${cardId}: ${errorMessage(error)}`);
    });
  }

  async cardMoved(from: CardOfProject, to: CardOfProject): Promise<void> {
    const { times, run } = await this.knownWork(from.slug, from.cardId);
    const span = await this.spanOfCard(from.slug, from.cardId);
    const { loggedBefore: logged, cardMs, clockMs, since } = span;
    const { lost } = times;
    if (span.from === "agent run" && run) await takeAgentRun(to.slug, to.cardId, run);
    const isOpen = span.from === "session" && span.seconds > 0 && since !== null;
    const throughMs = isOpen ? span.beganMs : (times.throughMs ?? (logged ? cardMs : undefined));
    if (throughMs === undefined && !lost && !run) return;
    // Whoever has dismissed the notice is not asked on the other board.
    const isDealtWith = wasTold(span, times) && !(await hasNotice(from.slug, from.cardId, "time"));
    const told = since !== null && isDealtWith && { entryId: timeLogEntryId(to.cardId, since), clockMs };
    await changeCardTimes(to.slug, to.cardId, () => ({
      throughMs,
      ...(isOpen && { since }),
      ...(logged && { logged }),
      ...(lost && { lost }),
      ...(told && { told }),
    }));
    const board = await this.needs.board(to.slug);
    if ((await board.getCard(to.cardId))?.columnId === DONE_COLUMN) this.cardDone(to.slug, board, to.cardId);
  }

  /** Whatever logs a card's time does it here, one after another, also in the process of a hook. */
  private alone<T>(slug: string, cardId: string, task: () => Promise<T>): Promise<T> {
    return this.work.run(slug, cardId, () => withHoursLock(slug, cardId, task));
  }

  private async refuseLogged(
    slug: string,
    cardId: string,
    loggedAt: string | null | undefined,
  ): Promise<void> {
    const logged = await this.lastEntry(slug, cardId).catch(() => null);
    if (logged && loggedAt !== undefined && logged.at !== loggedAt) throw loggedAlready(logged);
    // Who sends again although the tracker can't be asked was told to look there.
    const found = await this.findLost(slug, cardId).catch(() => null);
    if (found) throw loggedAlready({ destination: found });
  }

  /** Also of an earlier session, or run: a form may be older than the one that works now. */
  private async lastEntry(slug: string, cardId: string): Promise<Logged | null> {
    return (await readCardTimes(slug, cardId)).logged ?? (await this.spanOfCard(slug, cardId)).loggedBefore;
  }

  private settle(slug: string, board: ProjectBoard, cardId: string, isFound: boolean): void {
    const settle = async () => {
      const card = await board.getCard(cardId);
      if (!card) return;
      const done = { slug, board, card };
      const { lost, isUnsettled } = await readCardTimes(slug, cardId);
      const isOpen = (await this.openSpan(done, isFound)) !== null;
      // The upkeep comes every few seconds, mostly for nothing.
      if (isOpen || (lost && !isFound)) {
        await withHoursLock(slug, cardId, async () => {
          if (isOpen) await changeCardTimes(slug, cardId, (times) => ({ ...times, isUnsettled: true }));
          if (!lost || (await this.lookForLost(slug, cardId))) await this.logOrTell(done, isFound);
        });
      }
      if (isUnsettled || (await readCardTimes(slug, cardId)).isUnsettled) {
        await changeCardTimes(slug, cardId, ({ isUnsettled: _, ...times }) => times);
      }
    };
    const tellFailure = async (error: unknown) => {
      logWarning("time-auto-log", `${slug}/${cardId}: ${errorMessage(error)}`);
      // The upkeep comes again.
      if (!isFound) await tellUnknown(slug, cardId, error).catch(() => undefined);
    };
    void this.work.run(slug, cardId, () => settle().catch(tellFailure));
  }

  /** False when the tracker can't be asked, which the card then says. */
  private async lookForLost(slug: string, cardId: string): Promise<boolean> {
    try {
      await this.findLost(slug, cardId);
      return true;
    } catch {
      const { lost } = await readCardTimes(slug, cardId);
      if (lost) await tellLostAnswer(slug, cardId, lost.entry.tracker);
      await noteTold(slug, cardId, await this.spanOfCard(slug, cardId));
      return false;
    }
  }

  /** The tracker that has the entry whose answer got lost. Null when it has none, or none was lost. */
  private async findLost(slug: string, cardId: string): Promise<TimeDestination | null> {
    const { lost } = await readCardTimes(slug, cardId);
    if (!lost || !(await hasEntry(lost.entry))) return null;
    const { found, runMs } = lost;
    if (found.logged && runMs !== undefined) await markAgentRunLogged(slug, cardId, found.logged, runMs);
    await changeCardTimes(slug, cardId, ({ rest }) => ({ ...found, ...(rest && { rest }) }));
    await removeNotice(slug, cardId, TIME_NOTICES);
    return lost.entry.tracker;
  }

  /** An entry counts as lost from the moment when it leaves: this process may be killed before the answer comes. */
  private sending(slug: string, cardId: string): Sending {
    const onSend = async (entry: ListedEntry) => {
      const span = await this.spanOfCard(slug, cardId);
      await this.noteLost(slug, cardId, entry, span);
    };
    return { signal: this.work.signal, onSend };
  }

  private async noteLost(slug: string, cardId: string, entry: ListedEntry, span: WorkSpan): Promise<void> {
    const logged = { entryId: span.entryId, destination: entry.tracker, at: new Date().toISOString() };
    const runMs = span.from === "agent run" ? span.clockMs : undefined;
    const lost = { entry, found: { throughMs: span.cardMs, logged }, runMs };
    await changeCardTimes(slug, cardId, (times) => ({ ...times, lost }));
  }

  private async noteFailed(slug: string, cardId: string, error: unknown): Promise<void> {
    if (!(error instanceof EntryLostError)) {
      // The tracker has refused it.
      if ((await readCardTimes(slug, cardId)).lost) {
        await changeCardTimes(slug, cardId, ({ lost: _, ...times }) => times);
      }
      return;
    }
    const { entry, isMissing } = error;
    const span = await this.spanOfCard(slug, cardId);
    if (!isMissing) await this.keepEntry(slug, cardId, span, { destination: entry.tracker, isUnsure: true });
    await this.noteLost(slug, cardId, entry, span);
  }

  /** Null when there is nothing to log, or nothing to tell that was not told. */
  private async openSpan(
    { slug, card }: DoneCard,
    isFound: boolean,
  ): Promise<{ span: WorkSpan; known: KnownWork } | null> {
    const known = await this.knownWork(slug, card.id);
    const span = workSpanOf(card, known, new Date());
    if (span.from === "card" || span.seconds === 0) return null;
    // A notice that is gone was dismissed.
    const isDismissed = async () => isFound || !(await hasNotice(slug, card.id, "time"));
    return wasTold(span, known.times) && (await isDismissed()) ? null : { span, known };
  }

  private async logOrTell(done: DoneCard, isFound: boolean): Promise<void> {
    const { slug, board, card } = done;
    const open = await this.openSpan(done, isFound);
    if (!open) return;
    const { span, known } = open;
    const [isOn, facts] = await Promise.all([
      this.needs.isOn(slug),
      this.needs.facts(slug, this.work.signal),
    ]);
    const destination = chooseTimeDestination(facts, { hasTicket: Boolean(card.marrowbyIssueKey) });
    try {
      if (!isOn || span.loggedBefore || !(await this.log(done, span, destination, facts))) {
        await tellOpenTime(done, span, { destination, facts, times: known.times });
        return;
      }
    } catch (error) {
      if (!(error instanceof NotLoggedError)) throw error;
      const { issueKey, message } = error;
      await noteOnCard("time", { slug, board, cardId: card.id, issueKey, message });
      if (await hasNotice(slug, card.id, "time")) await noteTold(slug, card.id, span);
      return;
    }
    await removeNotice(slug, card.id, ["time"]);
    if (span.beyondMs > 0) await tellRest(slug, card.id, span);
    if (destination === "marrowby") await tellWaitingComment(done, known.session);
  }

  /** False for a tracker whose time is logged by hand. */
  private async log(
    done: DoneCard,
    span: WorkSpan,
    destination: TimeDestination | null,
    { marrowbyUnknown }: TimeDestinationFacts,
  ): Promise<boolean> {
    // The time may belong to the ticket service, and must not go elsewhere for want of an answer.
    if (marrowbyUnknown && destination !== "marrowby") {
      throw new NotLoggedError(`Time was not logged: ${marrowbyUnknown}.`);
    }
    const { slug, card } = done;
    if (destination === "marrowby") await logToMarrowby(this.needs, done, span, this.work.signal);
    else if (destination === "teamwork") {
      const onFailure = (error: unknown) => this.noteFailed(slug, card.id, error);
      await logToTeamwork(this.needs, done, span, { ...this.sending(slug, card.id), onFailure });
    } else return false;
    await this.keepEntry(slug, card.id, span, { destination });
    return true;
  }

  private async knownWork(slug: string, cardId: string): Promise<KnownWork> {
    const [session, run, times] = await Promise.all([
      this.needs.sessions(slug).then((sessions) => sessions.get(cardId)),
      readAgentRun(slug, cardId),
      readCardTimes(slug, cardId),
    ]);
    return { session, run, times };
  }

  /** Also of a card that can't be read: a board in the team cloud may be out of reach. */
  private async spanOfCard(slug: string, cardId: string): Promise<WorkSpan> {
    const [known, card] = await Promise.all([
      this.knownWork(slug, cardId),
      this.needs
        .board(slug)
        .then((board) => board.getCard(cardId))
        .catch(() => null),
    ]);
    return workSpanOf(card ?? { id: cardId }, known, new Date());
  }

  /** From then on nothing logs the span by itself, or proposes it. */
  private async keepEntry(
    slug: string,
    cardId: string,
    { from, entryId, cardMs, clockMs }: WorkSpan,
    entry: Pick<Logged, "destination" | "isUnsure">,
  ): Promise<void> {
    const at = new Date().toISOString();
    const logged: TimeLogged = { entryId, destination: entry.destination, at };
    if (from === "agent run") await markAgentRunLogged(slug, cardId, logged, clockMs);
    await changeCardTimes(slug, cardId, ({ rest }) => ({
      throughMs: cardMs,
      logged: { ...entry, entryId, at },
      ...(rest && { rest }),
    }));
    if (from === "session") await (await this.needs.sessions(slug)).setTimeLogged(cardId, logged);
  }
}

/** Clocks differ, and so do the moments in which a card is read and moved. */
const A_MOMENT_MS = 10_000;
const TIME_NOTICES = ["time", "comment"] as const;

/** A silent tracker is asked several things, each for 10 s. */
const HOURS_LOCK = { staleMs: 5_000, patienceMs: 45_000 };

function withHoursLock<T>(slug: string, cardId: string, task: () => Promise<T>): Promise<T> {
  return withNamedLock(`hours-${slug}-${cardId}`, task, HOURS_LOCK);
}

function loggedAlready({ destination, isUnsure }: Pick<Logged, "destination" | "isUnsure">): RpcError {
  const tracker = TIME_TRACKERS[destination];
  const sentence = isUnsure
    ? `${tracker} may have this card's time already: it did not answer an earlier try. Look there first.`
    : `Logged already: ${tracker} has this card's time. Nothing was sent twice.`;
  return new RpcError("CONFLICT", sentence, { type: TIME_LOGGED });
}
