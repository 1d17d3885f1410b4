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
/** A silent service holds a step for 10 s, and the next one waits for it. */
const TICKET_LOCK = { staleMs: 5_000, patienceMs: 15_000 };

const UNREADABLE = Symbol("unreadable");

export interface TicketSyncNeeds {
  /** Null while the ticket service is not set up. Asked anew for each step. */
  credentials(): Promise<MarrowbyCredentials | null>;
  /** Null for the default statuses. Fails with the reason when nobody can say. */
  statusMap(slug: string, ticketKey: string, signal: AbortSignal): Promise<TicketStatusMap | null>;
  terminals(): Pick<TerminalManager, "isAlive" | "onExit">;
  reportEveryMs?: number;
}

interface CardPlace {
  slug: string;
  board: ProjectBoard;
  cardId: string;
}

interface Step extends CardPlace {
  client: MarrowbyClient;
  /** As soon as it is known. */
  key: string;
}

/** An agent under a terminal of this process. */
interface Tracker {
  /** The ticket that was last told of its work, until it is told that the work stopped. */
  reportedKey: string | null;
  timer: NodeJS.Timeout;
}

/** Keeps the tickets that cards are linked to in the state of their cards. Whoever tells it something waits for nothing. */
export class TicketStatusSync implements TicketFollower {
  private readonly work = new CardWork();
  private readonly trackers = new Map<string, Tracker>();

  constructor(private readonly needs: TicketSyncNeeds) {}

  cardMoved(slug: string, board: ProjectBoard, cardId: string, columnId: string): void {
    this.follow({ slug, board, cardId }, (step) => this.enterColumn(step, columnId));
  }

  /** For a ticket that a card has got. */
  ticketLinked(slug: string, board: ProjectBoard, cardId: string): void {
    this.follow({ slug, board, cardId }, async (step, columnId) => {
      if (columnId === BACKLOG_COLUMN) await this.announceNewCard(step);
      else await this.enterColumn(step, columnId);
    });
  }

  sessionPaused(slug: string, board: ProjectBoard, cardId: string): void {
    this.follow({ slug, board, cardId }, async (step, columnId) => {
      // Work that is done stays done when its agent is ended.
      if (!isClosed(columnId)) {
        const map = await this.mapOrNotice(step);
        const status = map === UNREADABLE ? null : pausedStatus(map);
        // Its column stays, though nobody works on it.
        if (map !== UNREADABLE && status) await this.moveTicket(step, map, BACKLOG_COLUMN, status, columnId);
      }
      await this.goIdle(step);
    });
  }

  agentCame(slug: string, board: ProjectBoard, cardId: string): void {
    const place = { slug, board, cardId };
    const id = `${slug}/${cardId}`;
    clearInterval(this.trackers.get(id)?.timer);
    const refresh = () => void this.run(place, (client) => this.refresh(client, place, tracker));
    const timer = setInterval(refresh, this.needs.reportEveryMs ?? REPORT_EVERY_MS).unref();
    const tracker: Tracker = { reportedKey: null, timer };
    this.trackers.set(id, tracker);
    this.needs.terminals().onExit(cardId, () => {
      if (!this.forget(id, tracker)) return;
      void this.run(place, (client) => this.tellIdle(client, place, tracker));
    });
  }

  /** False when another agent has come since. */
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

  /** Runs a step for a card that has a ticket, with the column that the card stands in by then. */
  private follow(place: CardPlace, task: (step: Step, columnId: string) => Promise<void>): void {
    void this.run(place, async (client, known) => {
      const card = await place.board.getCard(place.cardId);
      if (!card?.marrowbyIssueKey) return;
      known.key = card.marrowbyIssueKey;
      await task({ ...place, client, key: known.key }, card.columnId);
    });
  }

  private run(
    place: CardPlace,
    task: (client: MarrowbyClient, known: { key: string }) => Promise<void>,
  ): Promise<void> {
    return this.work.run(place.slug, place.cardId, async () => {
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
        await noteOnCard("status", { ...place, issueKey: known.key, message });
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

  /** A ticket that waits to be done keeps its status, whatever the service calls that. */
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

  /** Moves the ticket to the status of its cards, unless this one has gone on to another column by now. */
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
   * From what the cards say to the service's answer, a ticket belongs to one step: the hooks of agents, which are
   * processes of their own, move tickets too.
   */
  private async withTicket(key: string, task: () => Promise<void>): Promise<void> {
    let running: Promise<void> | undefined;
    const begin = () => {
      running ??= task();
      return running;
    };
    const inTurn = withNamedLock(`ticket-${key.toUpperCase()}`, begin, TICKET_LOCK).catch(
      (error: unknown) => {
        // Better out of turn than not at all.
        if (running || !(error instanceof LockTimeoutError)) throw error;
        return begin();
      },
    );
    // A process that ends can't wait for its turn: the task then tells what it could not do.
    await Promise.race([inTurn, untilAborted(this.work.signal).then(begin)]);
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

  /** What a living agent does, by the column and the ticket that its card has now. */
  private async refresh(client: MarrowbyClient, place: CardPlace, tracker: Tracker): Promise<void> {
    const { slug, board, cardId } = place;
    if (this.trackers.get(`${slug}/${cardId}`) !== tracker) return;
    const card = await board.getCard(cardId).catch(() => undefined);
    // The board can't be read: nothing is known.
    if (card === undefined) return;
    const isAlive = this.needs.terminals().isAlive(cardId);
    const activity = isAlive ? activityIn(card?.columnId ?? TRASH_COLUMN) : "idle";
    const key = card?.marrowbyIssueKey;
    if (activity === "idle" || key !== tracker.reportedKey) await this.tellIdle(client, place, tracker);
    // One that was ended on purpose has told nobody.
    if (!isAlive) this.forget(`${slug}/${cardId}`, tracker);
    if (key && activity && activity !== "idle") await this.report({ ...place, client, key }, activity);
  }

  private async goIdle(step: Step): Promise<void> {
    const tracker = this.trackers.get(`${step.slug}/${step.cardId}`);
    if (tracker) tracker.reportedKey = null;
    await this.report(step, "idle");
  }

  /** Nothing for a ticket that knows of no work. */
  private async tellIdle(client: MarrowbyClient, place: CardPlace, tracker: Tracker): Promise<void> {
    const { reportedKey: key } = tracker;
    tracker.reportedKey = null;
    if (key) await this.report({ ...place, client, key }, "idle");
  }

  private async report({ client, slug, cardId, key }: Step, state: TicketActivity): Promise<void> {
    const tracker = this.trackers.get(`${slug}/${cardId}`);
    if (tracker && state !== "idle") tracker.reportedKey = key;
    await client.reportActivity(key, { state, client: CLIENT, cardId }).catch((error: unknown) => {
      const reason = errorMessage(error);
      logWarning("marrowby-sync", `${slug}/${cardId}: activity ${state} for ${key} failed: ${reason}`);
    });
  }
}

/** Null for a column that says nothing about work. */
function activityIn(columnId: string): TicketActivity | null {
  if (columnId === BACKLOG_COLUMN || isClosed(columnId)) return "idle";
  if (columnId === REVIEW_COLUMN) return "review";
  return isInProgress(columnId) ? "working" : null;
}

function isSameColumn(a: string, b: string): boolean {
  return a === b || (isInProgress(a) && isInProgress(b));
}
