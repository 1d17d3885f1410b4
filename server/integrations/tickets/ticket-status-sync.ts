import {
  BACKLOG_COLUMN,
  isClosed,
  isInProgress,
  REVIEW_COLUMN,
  TRASH_COLUMN,
} from "../../../common/records/columns.js";
import type { TicketFollower } from "../../agents/context.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import { LockTimeoutError } from "../../lib/file-lock.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { withNamedLock } from "../../store/named-lock.js";
import { forgetCardTimes } from "../../store/sessions/card-times.js";
import type { MarrowbyCredentials } from "../../store/tokens/marrowby.js";
import { CardWork, untilAborted } from "../card-work.js";
import { groupStatus } from "./group-status.js";
import type { MarrowbyClient, TicketActivity } from "./marrowby-client.js";
import { moveFailureMessage } from "./move-failure.js";
import { noteOnCard } from "./note-on-card.js";
import { removeNotice } from "./notices.js";
import { newCardStatus, pausedStatus, statusForColumn, type TicketStatusMap } from "./status-map.js";

const CLIENT = "Plenara";
const REPORT_EVERY_MS = 180_000;
/** Wait for a ticket's lock for more than 10 s, because a step can take that long if Marrowby doesn't answer. */
const TICKET_LOCK = { staleMs: 5_000, patienceMs: 15_000 };

const UNREADABLE = Symbol("unreadable");

export interface TicketSyncNeeds {
  /** Null while Marrowby isn't set up. Called again for each step. */
  credentials(): Promise<MarrowbyCredentials | null>;
  /** Null means the default statuses. Throws if the map can't be read. */
  statusMap(slug: string, ticketKey: string, signal: AbortSignal): Promise<TicketStatusMap | null>;
  terminals(): Pick<TerminalManager, "isAlive" | "onExit">;
  reportEveryMs?: number;
}

interface CardLocation {
  slug: string;
  board: ProjectBoard;
  cardId: string;
}

interface Step extends CardLocation {
  client: MarrowbyClient;
  /** The ticket's key. */
  key: string;
}

/** Follows an agent in a terminal of this process. */
interface Tracker {
  /** The work that was last reported, and its ticket. Null once the ticket was reported as idle. */
  reported: { key: string; activity: Exclude<TicketActivity, "idle"> } | null;
  timer: NodeJS.Timeout;
}

/** Keeps tickets in step with the cards that they are linked to. Callers don't wait for Marrowby. */
export class TicketStatusSync implements TicketFollower {
  private readonly work = new CardWork();
  private readonly trackers = new Map<string, Tracker>();

  constructor(private readonly needs: TicketSyncNeeds) {}

  cardMoved(slug: string, board: ProjectBoard, cardId: string, columnId: string): void {
    this.follow({ slug, board, cardId }, (step) => this.enterColumn(step, columnId));
  }

  /** Call this when a card was linked to a ticket. */
  ticketLinked(slug: string, board: ProjectBoard, cardId: string): void {
    this.follow({ slug, board, cardId }, async (step, columnId) => {
      if (columnId === BACKLOG_COLUMN) await this.announceNewCard(step);
      else await this.enterColumn(step, columnId);
    });
  }

  sessionPaused(slug: string, board: ProjectBoard, cardId: string): void {
    this.follow({ slug, board, cardId }, async (step, columnId) => {
      // Don't change the ticket of finished work, because it stays finished when its agent is stopped.
      if (!isClosed(columnId)) {
        const map = await this.mapOrNotice(step);
        const status = map === UNREADABLE ? null : pausedStatus(map);
        // Count the card as in the backlog, because nobody works on it. The card itself stays in its column.
        if (map !== UNREADABLE && status) await this.moveTicket(step, map, BACKLOG_COLUMN, status, columnId);
      }
      await this.goIdle(step);
    });
  }

  agentCame(slug: string, board: ProjectBoard, cardId: string): void {
    const location = { slug, board, cardId };
    const id = `${slug}/${cardId}`;
    clearInterval(this.trackers.get(id)?.timer);
    const refresh = () => void this.run(location, (client) => this.refresh(client, location, tracker));
    const timer = setInterval(refresh, this.needs.reportEveryMs ?? REPORT_EVERY_MS).unref();
    const tracker: Tracker = { reported: null, timer };
    this.trackers.set(id, tracker);
    this.needs.terminals().onExit(cardId, () => {
      if (!this.forget(id, tracker)) return;
      void this.run(location, (client) => this.tellIdle(client, location, tracker));
    });
  }

  /** Stops following an agent. False if another agent has started on the card since. */
  private forget(id: string, tracker: Tracker): boolean {
    clearInterval(tracker.timer);
    return this.trackers.get(id) === tracker && this.trackers.delete(id);
  }

  async cardDeleted(slug: string, cardId: string): Promise<void> {
    const id = `${slug}/${cardId}`;
    clearInterval(this.trackers.get(id)?.timer);
    this.trackers.delete(id);
    await removeNotice(slug, cardId).catch((error: unknown) => {
      logWarning("marrowby-sync", `${id}: notices not removed: ${errorMessage(error)}`);
    });
    await forgetCardTimes(slug, cardId).catch((error: unknown) => {
      logWarning("marrowby-sync", `${id}: what was logged of it stays noted: ${errorMessage(error)}`);
    });
  }

  idle(limitMs?: number): Promise<void> {
    return this.work.idle(limitMs);
  }

  /** Runs a step if the card has a ticket. The step gets the card's column at that moment. */
  private follow(location: CardLocation, task: (step: Step, columnId: string) => Promise<void>): void {
    void this.run(location, async (client, known) => {
      const card = await location.board.getCard(location.cardId);
      if (!card?.marrowbyIssueKey) return;
      known.key = card.marrowbyIssueKey;
      await task({ ...location, client, key: known.key }, card.columnId);
    });
  }

  private run(
    location: CardLocation,
    task: (client: MarrowbyClient, known: { key: string }) => Promise<void>,
  ): Promise<void> {
    return this.work.run(location.slug, location.cardId, async () => {
      const known = { key: "" };
      try {
        const credentials = await this.needs.credentials();
        if (!credentials) return;
        const { createMarrowbyClient } = await import("./marrowby-client.js");
        await task(createMarrowbyClient(credentials, { signal: this.work.signal }), known);
      } catch (error) {
        const what = known.key
          ? `Marrowby ticket ${known.key} sync did not finish`
          : "Marrowby ticket sync did not run for this card";
        const message = `${what}: ${errorMessage(error)}`;
        await noteOnCard("status", { ...location, issueKey: known.key, message });
      }
    });
  }

  private async enterColumn(step: Step, columnId: string): Promise<void> {
    const map = await this.mapOrNotice(step);
    if (map !== UNREADABLE) {
      const status = statusForColumn(map, columnId);
      if (status) await this.moveTicket(step, map, columnId, status, columnId);
    }
    await this.followColumn(step, columnId);
  }

  /**
   * Sets the status for a new card. If the ticket is already waiting to be done, it keeps its status, whatever that is
   * called.
   */
  private async announceNewCard(step: Step): Promise<void> {
    const map = await this.mapOrNotice(step);
    const status = map === UNREADABLE ? null : newCardStatus(map);
    if (map === UNREADABLE || !status) return;
    await this.withTicket(step.key, async () => {
      const others = await this.otherCards(step);
      if (others.some(({ columnId }) => isInProgress(columnId) || columnId === REVIEW_COLUMN)) {
        const grouped = groupStatus(map, BACKLOG_COLUMN, null, others);
        if (grouped) await this.setStatus(step, grouped);
        return;
      }
      try {
        if ((await step.client.getIssue(step.key)).status_category === "todo") return;
      } catch (error) {
        await this.notify(step, moveFailureMessage(step.key, status, error));
        return;
      }
      await this.setStatus(step, status);
    });
  }

  /** Moves the ticket to the status of its cards, unless this card has moved to another column in the meantime. */
  private moveTicket(
    step: Step,
    map: TicketStatusMap | null,
    asColumnId: string,
    status: string,
    columnId: string,
  ): Promise<void> {
    return this.withTicket(step.key, async () => {
      const card = await step.board.getCard(step.cardId).catch(() => null);
      if (card && !isSameColumn(card.columnId, columnId)) return;
      const grouped = groupStatus(map, asColumnId, status, await this.otherCards(step));
      if (grouped) await this.setStatus(step, grouped);
    });
  }

  /**
   * Runs one step per ticket at a time, from reading its cards to Marrowby's response. The lock is for all processes,
   * because agents' hooks move tickets too.
   */
  private async withTicket(key: string, task: () => Promise<void>): Promise<void> {
    let running: Promise<void> | undefined;
    const begin = () => {
      running ??= task();
      return running;
    };
    const locked = withNamedLock(`ticket-${key.toUpperCase()}`, begin, TICKET_LOCK).catch(
      (error: unknown) => {
        // After a long wait, moving the ticket without the lock is better than not moving it.
        if (running || !(error instanceof LockTimeoutError)) throw error;
        return begin();
      },
    );
    // A process that is ending can't wait for the lock. The task starts anyway, fails and reports what it couldn't do.
    await Promise.race([locked, untilAborted(this.work.signal).then(begin)]);
  }

  private async otherCards({ board, cardId, key }: Step) {
    const cards = await board.getCards();
    return cards.filter(
      (card) => card.id !== cardId && card.marrowbyIssueKey === key && !isClosed(card.columnId),
    );
  }

  private async setStatus(step: Step, status: string): Promise<void> {
    try {
      await step.client.moveIssueToStatus(step.key, status, CLIENT);
    } catch (error) {
      await this.notify(step, moveFailureMessage(step.key, status, error));
      return;
    }
    await removeNotice(step.slug, step.cardId, ["status"]);
  }

  private async mapOrNotice(step: Step): Promise<TicketStatusMap | null | typeof UNREADABLE> {
    const { slug, key } = step;
    try {
      return await this.needs.statusMap(slug, key, this.work.signal);
    } catch (error) {
      const reason = `Voxbury could not be reached to read the project's status mapping (${errorMessage(error)}).`;
      await this.notify(step, `Marrowby ticket ${key} was not moved: ${reason}`);
      return UNREADABLE;
    }
  }

  private notify(step: Step, message: string): Promise<void> {
    return noteOnCard("status", { ...step, issueKey: step.key, message });
  }

  private async followColumn(step: Step, columnId: string): Promise<void> {
    const isAlive = this.needs.terminals().isAlive(step.cardId);
    const activity = activityIn(columnId);
    if (activity === "idle") await this.goIdle(step);
    else if (activity === "review" || (activity && isAlive)) await this.report(step, activity);
  }

  /** Reports what a running agent does, by its card's current column and ticket. */
  private async refresh(client: MarrowbyClient, location: CardLocation, tracker: Tracker): Promise<void> {
    const { slug, board, cardId } = location;
    if (this.trackers.get(`${slug}/${cardId}`) !== tracker) return;
    const card = await board.getCard(cardId).catch(() => undefined);
    // If the board can't be read, we don't know what the agent does, so report nothing.
    if (card === undefined) return;
    const isAlive = this.needs.terminals().isAlive(cardId);
    const inColumn = activityIn(card?.columnId ?? TRASH_COLUMN);
    const activity = isAlive ? (inColumn ?? tracker.reported?.activity) : "idle";
    const key = card?.marrowbyIssueKey;
    if (activity === "idle" || key !== tracker.reported?.key) await this.tellIdle(client, location, tracker);
    // No exit is reported for an agent that was stopped on purpose, so stop following it here.
    if (!isAlive) this.forget(`${slug}/${cardId}`, tracker);
    if (key && activity && activity !== "idle") await this.report({ ...location, client, key }, activity);
  }

  private async goIdle(step: Step): Promise<void> {
    const tracker = this.trackers.get(`${step.slug}/${step.cardId}`);
    if (tracker) tracker.reported = null;
    await this.report(step, "idle");
  }

  /** Reports that the agent is idle, unless no work was reported for the ticket. */
  private async tellIdle(client: MarrowbyClient, location: CardLocation, tracker: Tracker): Promise<void> {
    const key = tracker.reported?.key;
    tracker.reported = null;
    if (key) await this.report({ ...location, client, key }, "idle");
  }

  private async report({ client, slug, cardId, key }: Step, activity: TicketActivity): Promise<void> {
    const tracker = this.trackers.get(`${slug}/${cardId}`);
    if (tracker && activity !== "idle") tracker.reported = { key, activity };
    await client.reportActivity(key, { state: activity, client: CLIENT, cardId }).catch((error: unknown) => {
      const reason = errorMessage(error);
      logWarning("marrowby-sync", `${slug}/${cardId}: activity ${activity} for ${key} failed: ${reason}`);
    });
  }
}

/** Null if the column says nothing about work. The agent then counts as doing what it did before. */
function activityIn(columnId: string): TicketActivity | null {
  if (columnId === BACKLOG_COLUMN || isClosed(columnId)) return "idle";
  if (columnId === REVIEW_COLUMN) return "review";
  return isInProgress(columnId) ? "working" : null;
}

function isSameColumn(a: string, b: string): boolean {
  return a === b || (isInProgress(a) && isInProgress(b));
}
