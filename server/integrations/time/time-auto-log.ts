import { DONE_COLUMN } from "../../../common/records/columns.js";
import type { Sending } from "../../../common/time/time-log.js";
import { TIME_TRACKERS, type TimeDestination } from "../../../common/time/trackers.js";
import type { EntryByHand, OpenCardTime, TimedCard, TimeLogger } from "../../agents/context.js";
import type { HoursRecord, HoursToSend } from "../../agents/hours-record.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import {
  changeCardTimes,
  commentedAt,
  readCardTimes,
  unsettledCards,
} from "../../store/sessions/card-times.js";
import { CardWork } from "../card-work.js";
import { noteOnCard } from "../tickets/note-on-card.js";
import { hasNotice, removeNotice } from "../tickets/notices.js";
import { correctAgentRuns, keepAgentRun } from "./agent-runs.js";
import { type CardNeeds, cardHours, knownWork, measureCard, spanOfCard } from "./card-hours.js";
import { type DoneCard, NotLoggedError, type TimeAutoLogNeeds } from "./log-done-card.js";
import { changeHours, findLost, logHours, StillPendingError, sendHours, withHoursLock } from "./log-hours.js";
import {
  type Idle,
  idleSince,
  noteRestOrReturn,
  noteRestSince,
  subtractIdleTime,
  subtractJump,
} from "./own-hours.js";
import {
  type LoggedSpan,
  noteGivenUp,
  noteReported,
  reportLostAnswer,
  reportMissing,
  reportOpenTime,
  reportRest,
  reportUnknown,
  wasReported,
} from "./report-open-time.js";
import { commentWasRead, reportWaitingComment } from "./ticket-comment.js";
import { chooseTimeDestination, type TimeDestinationFacts } from "./time-settings.js";
import { TRACKERS } from "./trackers.js";
import { WorkClock } from "./work-clock.js";
import { type KnownWork, LEAST_FURTHER_MS, spanBeganMs, type WorkSpan } from "./work-span.js";

interface CardOfProject {
  slug: string;
  cardId: string;
}

/** Logs the time of cards that reach Done, if the user wants that. Reports hours that aren't logged. */
export class TimeAutoLog implements TimeLogger {
  private readonly work = new CardWork();
  private readonly clock = new WorkClock();
  private readonly needs: TimeAutoLogNeeds & CardNeeds;

  constructor(needs: TimeAutoLogNeeds) {
    this.needs = { ...needs, look: (slug, card) => this.cardSeen(slug, card) };
  }

  async followClock(): Promise<void> {
    const now = Date.now();
    const jumpMs = this.clock.pass(now);
    if (jumpMs !== 0) await correctAgentRuns(jumpMs, now);
  }

  async cardSeen(slug: string, seen: TimedCard): Promise<void> {
    await this.followClock();
    const name = `${slug}/${seen.id}`;
    const { ranMs, at } = this.clock.lastLook(name);
    const card = isAhead(seen) ? await this.setBack(slug, seen, ranMs) : seen;
    const unworkedMs = this.clock.look(name, card, Date.now());
    const session = await (await this.needs.sessions(slug)).get(card.id);
    const idle = idleSince(card, session, at);
    // Leave cards alone that Focus tracks. Focus itself subtracts all the time since it began to track the card,
    // including time when the computer slept.
    if ((!unworkedMs && !idle) || (await this.needs.isInFocus(card.id))) return;
    // If the card was idle, the time that is subtracted below already includes the computer's sleep. A negative value
    // gives back time that was subtracted while the clock was ahead.
    if (unworkedMs && (!idle || unworkedMs() < 0)) await subtractJump(slug, { card, session }, unworkedMs);
    if (idle) await this.takeOff(slug, { card, session }, idle);
  }

  private async takeOff(
    slug: string,
    known: Pick<KnownWork, "session"> & { card: TimedCard },
    idle: Idle,
  ): Promise<void> {
    if (known.card.inProgressSince) await subtractIdleTime(slug, known, idle.since);
    // A colleague may have moved the card, so note when this machine stopped working on it. That is already noted if
    // this machine has moved it.
    else if (await this.needs.isShared(slug)) await noteRestSince(slug, known, idle);
  }

  async pauseEnds(slug: string, card: TimedCard): Promise<void> {
    await this.cardSeen(slug, card).catch((error: unknown) => {
      logWarning("time-auto-log", `${slug}/${card.id}: a pause may count as work: ${errorMessage(error)}`);
    });
  }

  /**
   * Restarts the clock of a card that was started while the computer's clock was ahead. Otherwise the card's clock
   * would stand still until that time.
   */
  private async setBack(slug: string, card: TimedCard, ranMs = card.totalTimeMs ?? 0): Promise<TimedCard> {
    // Shared cards use the team cloud's clock.
    if (await this.needs.isShared(slug)) return card;
    const board = await this.needs.board(slug);
    return board.updateCard(card.id, { totalTimeMs: ranMs, inProgressSince: Date.now() });
  }

  /** Returns at once, and logs or reports the card's time in the background. */
  cardDone(slug: string, board: ProjectBoard, cardId: string): void {
    this.settle(slug, board, cardId, false);
  }

  /**
   * Logs or reports the time of a card that is already in Done, maybe because a colleague moved it there. Reports the
   * same time only once, although the server's regular checks call this every few seconds.
   */
  cardFoundDone(slug: string, board: ProjectBoard, cardId: string): void {
    this.settle(slug, board, cardId, true);
  }

  async goOn(slug: string, board: ProjectBoard): Promise<void> {
    for (const cardId of await unsettledCards(slug)) this.settle(slug, board, cardId, false);
  }

  idle(limitMs?: number): Promise<void> {
    return this.work.idle(limitMs);
  }

  async logByHand<T>(slug: string, cardId: string, { loggedAt, ...entry }: EntryByHand<T>): Promise<T> {
    const sent = await this.logHours(cardHours(this.needs, { slug, cardId, loggedAt }), entry);
    if (TRACKERS[entry.destination].showsComment) await this.commentWasRead(slug, cardId);
    return sent;
  }

  logHours<T>(record: HoursRecord, entry: HoursToSend<T>): Promise<T> {
    return this.work.run(...record.owner, () => logHours(record, entry, this.work.signal));
  }

  changeHours<T>(record: HoursRecord, change: () => Promise<T>): Promise<T> {
    return this.work.run(...record.owner, () => changeHours(record, change));
  }

  async openTime(slug: string, cardId: string): Promise<OpenCardTime> {
    const [span, { times, session }] = await Promise.all([
      spanOfCard(this.needs, slug, cardId),
      knownWork(this.needs, slug, cardId),
    ]);
    const { entryId, startedAt, seconds, loggedBefore, elsewhereMs } = span;
    const { lost, task = null } = times;
    const unsure = lost?.isUnsure && lost.found.logged;
    const logged = unsure ? { ...unsure, isUnsure: true as const } : loggedBefore;
    const loggedAt = (times.logged ?? loggedBefore)?.at ?? null;
    const isTakenUpElsewhere = elsewhereMs > A_MOMENT_MS;
    const isOpen = span.from !== "card" && (seconds > 0 || !logged || logged.isUnsure === true);
    const isWaiting = isOpen && (!wasReported(span, times) || (await hasNotice(slug, cardId, "time")));
    return {
      entryId,
      startedAt,
      minutes: Math.round(seconds / 60),
      logged,
      loggedAt,
      task,
      commentedAt: commentedAt(times, session),
      isWaiting,
      isTakenUpElsewhere,
    };
  }

  /** Notes that the user doesn't want to log the card's time, so that nothing asks for it again. */
  givenUp(slug: string, cardId: string): Promise<void> {
    return this.work.run(slug, cardId, async () => {
      const span = await spanOfCard(this.needs, slug, cardId);
      await noteGivenUp(slug, cardId, span);
      await removeNotice(slug, cardId, ["time"]);
      await this.commentWasRead(slug, cardId);
    });
  }

  private async commentWasRead(slug: string, cardId: string): Promise<void> {
    const session = await (await this.needs.sessions(slug)).get(cardId);
    await commentWasRead(slug, cardId, session).catch((error: unknown) => {
      logWarning("time-log", `${slug}/${cardId}: ${errorMessage(error)}`);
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
      if (!card) return;
      await this.takeOff(
        slug,
        { card, ...(await knownWork(this.needs, slug, cardId)) },
        { since, byHandMs: 0 },
      );
    });
  }

  cardPut(slug: string, board: ProjectBoard, cardId: string, columnId: string): void {
    const follow = async () => {
      if (!(await this.needs.isShared(slug))) return;
      const session = await (await this.needs.sessions(slug)).get(cardId);
      // Without a session, this machine doesn't measure the card's hours.
      if (session) await noteRestOrReturn({ slug, board, session }, columnId);
    };
    void this.work.run(slug, cardId, follow).catch((error: unknown) => {
      logWarning("time-auto-log", `${slug}/${cardId}: ${errorMessage(error)}`);
    });
  }

  async cardMoved(from: CardOfProject, to: CardOfProject): Promise<void> {
    const { times, run } = await knownWork(this.needs, from.slug, from.cardId);
    const span = await spanOfCard(this.needs, from.slug, from.cardId);
    const { loggedBefore: logged, cardMs, clockMs, since, entryId } = span;
    const { lost, task, comment } = times;
    if (span.from === "agent run" && run) await keepAgentRun(to.slug, to.cardId, run);
    const isOpen = span.from === "session" && span.seconds > 0 && since !== null;
    const throughMs = isOpen ? span.beganMs : (times.throughMs ?? (logged ? cardMs : undefined));
    if (throughMs === undefined && !lost && !run && !comment) return;
    // A user who has dismissed the notice doesn't get it again on the other board.
    const isDealtWith = wasReported(span, times) && !(await hasNotice(from.slug, from.cardId, "time"));
    const told = since !== null && isDealtWith && { entryId, clockMs };
    const named = since !== null && { entryId, since };
    await changeCardTimes(to.slug, to.cardId, () => ({
      throughMs,
      task,
      comment,
      ...(isOpen && { since }),
      ...(logged && { logged }),
      ...(lost && { lost }),
      ...(told && { told }),
      ...(named && { named }),
    }));
    const board = await this.needs.board(to.slug);
    if ((await board.getCard(to.cardId))?.columnId === DONE_COLUMN) this.cardDone(to.slug, board, to.cardId);
  }

  private settle(slug: string, board: ProjectBoard, cardId: string, isFound: boolean): void {
    const settle = async () => {
      const card = await board.getCard(cardId);
      if (!card) return;
      const done = { slug, board, card };
      const { lost, isUnsettled } = await readCardTimes(slug, cardId);
      const isOpen = (await this.openSpan(done, isFound)) !== null;
      // Only take the lock if there is something to do, because the server's regular checks run this every few seconds.
      if (isOpen || (lost && !isFound)) {
        await withHoursLock(cardHours(this.needs, { slug, cardId }), async () => {
          if (isOpen) await changeCardTimes(slug, cardId, (times) => ({ ...times, isUnsettled: true }));
          // Check for a lost entry only now, because another process may have sent one while this one waited for the
          // lock.
          if (await this.lookForLost(slug, cardId)) await this.logOrTell(done, isFound);
        });
      }
      await this.tellComment(done);
      if (isUnsettled || (await readCardTimes(slug, cardId)).isUnsettled) {
        await changeCardTimes(slug, cardId, ({ isUnsettled: _, ...times }) => times);
      }
    };
    const reportFailure = async (error: unknown) => {
      if (error instanceof StillPendingError) {
        if (!isFound) setTimeout(() => this.cardDone(slug, board, cardId), error.lateMs).unref();
        return;
      }
      logWarning("time-auto-log", `${slug}/${cardId}: ${errorMessage(error)}`);
      // If the regular checks found the card, they will try again soon.
      if (!isFound) await reportUnknown(slug, cardId, error).catch(() => undefined);
    };
    void this.work.run(slug, cardId, () => settle().catch(reportFailure));
  }

  /** Tells the user about a comment for the ticket that an agent wrote, even if there is no time to log. */
  private async tellComment(done: DoneCard): Promise<void> {
    const session = await (await this.needs.sessions(done.slug)).get(done.card.id);
    if (session?.ticketCommentDraft && (await this.needs.marrowby()))
      await reportWaitingComment(done, session);
  }

  /**
   * Checks whether the tracker has an entry whose response got lost. Returns false if the tracker can't be asked, and
   * adds a notice to the card.
   */
  private async lookForLost(slug: string, cardId: string): Promise<boolean> {
    try {
      await findLost(cardHours(this.needs, { slug, cardId }));
      return true;
    } catch (error) {
      if (error instanceof StillPendingError) throw error;
      const { lost } = await readCardTimes(slug, cardId);
      if (lost) await reportLostAnswer(slug, cardId, lost.entry.tracker);
      await noteReported(slug, cardId, await spanOfCard(this.needs, slug, cardId));
      return false;
    }
  }

  /** Returns the card's time that isn't logged yet. Null if there is none, or if the user already knows about it. */
  private async openSpan(
    { slug, card }: DoneCard,
    isFound: boolean,
  ): Promise<{ span: WorkSpan; known: KnownWork } | null> {
    const span = await measureCard(this.needs, slug, card);
    const known = await knownWork(this.needs, slug, card.id);
    if (span.from === "card" || span.seconds === 0) return null;
    // If the notice is gone, the user has dismissed it.
    const isDismissed = async () => isFound || !(await hasNotice(slug, card.id, "time"));
    return wasReported(span, known.times) && (await isDismissed()) ? null : { span, known };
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
    let logged: LoggedSpan | null = null;
    try {
      if (isOn && !span.loggedBefore) logged = await this.log(done, span, destination, facts);
      if (!logged) {
        await reportOpenTime(done, span, { destination, facts, times: known.times });
        return;
      }
    } catch (error) {
      if (!(error instanceof NotLoggedError)) throw error;
      const { issueKey, message } = error;
      await noteOnCard("time", { slug, board, cardId: card.id, issueKey, message });
      if (await hasNotice(slug, card.id, "time")) await noteReported(slug, card.id, span);
      return;
    }
    await removeNotice(slug, card.id, ["time"]);
    if ((span.seconds - logged.seconds) * 1000 >= LEAST_FURTHER_MS) {
      await reportMissing(slug, card.id, span, logged);
    } else if (span.beyondMs > 0) await reportRest(slug, card.id, span);
  }

  /** Sends a card's time to its tracker. Null if no tracker gets it, or if the user has to log it there by hand. */
  private async log(
    done: DoneCard,
    span: WorkSpan,
    destination: TimeDestination | null,
    { unclear }: TimeDestinationFacts,
  ): Promise<LoggedSpan | null> {
    // If the tracker that may own the hours didn't answer, they must not go to another one.
    if (unclear && unclear.tracker !== destination) {
      throw new NotLoggedError(`Time was not logged: ${unclear.reason}.`);
    }
    if (!destination) return null;
    const { logDoneCard } = TRACKERS[destination];
    if (!logDoneCard) return null;
    const record = cardHours(this.needs, { slug: done.slug, cardId: done.card.id, span });
    const send = (sending: Sending) => logDoneCard(done, span, sending, this.needs);
    const seconds = await sendHours(record, send, this.work.signal).catch((error: unknown) => {
      if (error instanceof NotLoggedError) throw error;
      const reason = errorMessage(error).replace(/\.$/, "");
      throw new NotLoggedError(`Time was not logged to ${TIME_TRACKERS[destination]}: ${reason}.`);
    });
    await record.markLogged(destination);
    return { tracker: destination, seconds };
  }
}

const isAhead = ({ inProgressSince }: TimedCard) => (inProgressSince ?? 0) > Date.now() + A_MOMENT_MS;

/** Allows for clocks that differ, and for the time between reading a card and moving it. */
const A_MOMENT_MS = 10_000;
