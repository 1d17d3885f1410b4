import type { Card } from "../../../common/records/board.js";
import { DONE_COLUMN } from "../../../common/records/columns.js";
import type { SessionRecord, TimeLogged } from "../../../common/records/session.js";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import { formatMinutes } from "../../../common/time/clock.js";
import type { OpenCardTime, TimeLogger } from "../../agents/context.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import type { MarrowbyCredentials } from "../../store/tokens/marrowby.js";
import { CardWork } from "../card-work.js";
import { isEntryUnsure } from "../teamwork/entry-unsure.js";
import type { TimelogInput } from "../teamwork/log-time.js";
import { noteOnCard } from "../tickets/note-on-card.js";
import { hasNotice, removeNotice, writeNotice } from "../tickets/notices.js";
import { markAgentRunLogged, readAgentRun } from "./agent-runs.js";
import { type CardTimes, changeCardTimes, readCardTimes } from "./card-times.js";
import {
  chooseTimeDestination,
  TIME_TRACKERS,
  type TimeDestination,
  type TimeDestinationFacts,
} from "./time-settings.js";
import {
  type KnownWork,
  LEAST_FURTHER_MS,
  timeEntryDescription,
  type WorkSpan,
  workSpanOf,
} from "./work-span.js";

export interface TimeAutoLogNeeds {
  isOn(slug: string): Promise<boolean>;
  facts(slug: string, signal: AbortSignal): Promise<TimeDestinationFacts>;
  teamworkProjectId(slug: string): Promise<number | null>;
  board(slug: string): Promise<ProjectBoard>;
  sessions(slug: string): Promise<{
    get(cardId: string): Promise<Readonly<SessionRecord> | null>;
    setTimeLogged(cardId: string, logged: TimeLogged): Promise<void>;
  }>;
  marrowby(): Promise<MarrowbyCredentials | null>;
  /** Names who worked on a card. */
  agent(slug: string, cardId: string): Promise<string>;
  teamwork(input: TimelogInput, signal: AbortSignal): Promise<unknown>;
}

interface CardOfProject {
  slug: string;
  cardId: string;
}

interface DoneCard {
  slug: string;
  board: ProjectBoard;
  card: Readonly<Card>;
}

/** The sentence that a person gets when time is missing, and the ticket that it is missing on. */
class NotLoggedError extends Error {
  constructor(
    message: string,
    readonly issueKey = "",
  ) {
    super(message);
  }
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

  idle(limitMs?: number): Promise<void> {
    return this.work.idle(limitMs);
  }

  /** Notes that a person has logged the card's time, so that nothing logs or proposes it once more. */
  loggedFromDialog(slug: string, cardId: string, destination: TimeDestination): Promise<void> {
    return this.work.run(slug, cardId, async () => {
      const span = await this.spanOfCard(slug, cardId);
      await this.keepEntry(slug, cardId, span, { destination });
      await removeNotice(slug, cardId, TIME_NOTICES);
    });
  }

  async openTime(slug: string, cardId: string): Promise<OpenCardTime> {
    const { entryId, startedAt, seconds, loggedBefore } = await this.spanOfCard(slug, cardId);
    return { entryId, startedAt, minutes: Math.round(seconds / 60), logged: loggedBefore };
  }

  /** Notes that a person does not want to log the card's time: nothing asks for it again. */
  givenUp(slug: string, cardId: string): Promise<void> {
    return this.work.run(slug, cardId, async () => {
      const span = await this.spanOfCard(slug, cardId);
      await noteTold(slug, cardId, span);
      await removeNotice(slug, cardId, TIME_NOTICES);
    });
  }

  takenOver(slug: string, cardId: string, measure: () => Promise<number>): Promise<void> {
    return this.work.run(slug, cardId, async () => {
      const ms = await measure();
      if (ms === 0) return;
      try {
        const session = await (await this.needs.sessions(slug)).get(cardId);
        const { cardTimeMsAtStart = 0 } = session ?? {};
        await changeCardTimes(slug, cardId, (times) => ({
          ...times,
          throughMs: Math.max(times.throughMs ?? 0, cardTimeMsAtStart) + ms,
        }));
      } catch (error) {
        logWarning(
          "time-auto-log",
          `${slug}/${cardId}: Focus's time may count twice: ${errorMessage(error)}`,
        );
      }
    });
  }

  async cardMoved(from: CardOfProject, to: CardOfProject): Promise<void> {
    const { times } = await this.knownWork(from.slug, from.cardId);
    const { loggedBefore: logged, cardMs } = await this.spanOfCard(from.slug, from.cardId);
    const throughMs = times.throughMs ?? (logged ? cardMs : undefined);
    if (throughMs === undefined) return;
    await changeCardTimes(to.slug, to.cardId, () => ({ throughMs, ...(logged && { logged }) }));
  }

  private settle(slug: string, board: ProjectBoard, cardId: string, isFound: boolean): void {
    const settle = async () => {
      try {
        const card = await board.getCard(cardId);
        if (card) await this.logOrTell({ slug, board, card }, isFound);
      } catch (error) {
        logWarning("time-auto-log", `${slug}/${cardId}: ${errorMessage(error)}`);
      }
    };
    void this.work.run(slug, cardId, settle);
  }

  private async logOrTell(done: DoneCard, isFound: boolean): Promise<void> {
    const { slug, board, card } = done;
    const known = await this.knownWork(slug, card.id);
    const span = workSpanOf(card, known, new Date());
    if (span.from === "card" || span.seconds === 0) return;
    // A notice that is gone was dismissed.
    if (wasTold(span, known.times) && (isFound || !(await hasNotice(slug, card.id, "time")))) return;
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
    if (destination === "marrowby") await this.logToMarrowby(done, span);
    else if (destination === "teamwork") await this.logToTeamwork(done, span);
    else return false;
    await this.keepEntry(done.slug, done.card.id, span, { destination });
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

  private async logToMarrowby({ slug, card }: DoneCard, span: WorkSpan): Promise<void> {
    const { marrowbyIssueKey: key, id: cardId, title } = card;
    if (!key) {
      throw new NotLoggedError(
        "Time was not logged: the card has no Marrowby ticket. Pick one in Log Time on the card.",
      );
    }
    const fail = (reason: string) => new NotLoggedError(`Time was not logged to ${key}: ${reason}`, key);
    const tagIds = span.draft?.tagIds ?? [];
    if (tagIds.length === 0) throw fail(`the ${span.from} left no tags. Log it from the card.`);
    const credentials = await this.needs.marrowby();
    if (!credentials)
      throw fail("Marrowby is not connected. Connect it in Settings → Connections → Integrations.");

    const [{ createMarrowbyClient }, { classifyMarrowbyError, firstFieldError }] = await Promise.all([
      import("../tickets/marrowby-client.js"),
      import("../tickets/marrowby-error.js"),
    ]);
    const client = createMarrowbyClient(credentials, { signal: this.work.signal });
    const entry = {
      issueKey: key,
      startedAt: span.startedAt,
      endedAt: span.endedAt,
      durationSeconds: span.seconds,
      description: timeEntryDescription(span.draft, title),
      tagIds,
      allowOverlap: true,
      entryId: span.entryId,
      cardId,
      agent: span.agent ?? (await this.needs.agent(slug, cardId)),
    };
    await client.logTimeEntry(entry).catch((error: unknown) => {
      const { message, fieldErrors = {} } = classifyMarrowbyError(error);
      throw fail(firstFieldError(fieldErrors) ?? message);
    });
  }

  private async logToTeamwork({ slug, card }: DoneCard, span: WorkSpan): Promise<void> {
    const projectId = await this.needs.teamworkProjectId(slug);
    const { id: cardId } = card;
    const ticketId = teamworkTaskOf(card);
    if (!projectId && !ticketId) {
      throw new NotLoggedError(
        "Time was not logged to Teamwork: the project has no Teamwork project. Link one in Project settings.",
      );
    }
    const minutes = Math.round(span.seconds / 60);
    const entry = {
      ticketId,
      projectId: projectId ?? undefined,
      hours: Math.floor(minutes / 60),
      minutes: minutes % 60,
      description: timeEntryDescription(span.draft, card.title),
      // In UTC, as the client says.
      date: span.startedAt.slice(0, 10),
      startTime: span.startedAt.slice(11, 16),
      isBillable: true,
      markTaskComplete: Boolean(ticketId),
    };
    await this.needs.teamwork(entry, this.work.signal).catch(async (error: unknown) => {
      // It takes the same entry twice. Whether it has this one is for a person to see.
      if (isEntryUnsure(error)) {
        await this.keepEntry(slug, cardId, span, { destination: "teamwork", isUnsure: true });
      }
      const reason = errorMessage(error).replace(/\.$/, "");
      throw new NotLoggedError(`Time was not logged to Teamwork: ${reason}.`);
    });
  }

  /** From then on nothing logs the span by itself, or proposes it. */
  private async keepEntry(
    slug: string,
    cardId: string,
    { from, entryId, cardMs }: WorkSpan,
    entry: Pick<NonNullable<CardTimes["logged"]>, "destination" | "isUnsure">,
  ): Promise<void> {
    const at = new Date().toISOString();
    const logged: TimeLogged = { entryId, destination: entry.destination, at };
    await changeCardTimes(slug, cardId, () => ({ throughMs: cardMs, logged: { ...entry, entryId, at } }));
    if (from === "session") await (await this.needs.sessions(slug)).setTimeLogged(cardId, logged);
    else if (from === "agent run") await markAgentRunLogged(slug, cardId, logged);
  }
}

const TIME_NOTICES = ["time", "comment"] as const;

function wasTold({ entryId, clockMs }: WorkSpan, { told }: CardTimes): boolean {
  return told?.entryId === entryId && clockMs - told.clockMs < LEAST_FURTHER_MS;
}

function noteTold(slug: string, cardId: string, { entryId, clockMs }: WorkSpan): Promise<CardTimes> {
  return changeCardTimes(slug, cardId, (times) => ({ ...times, told: { entryId, clockMs } }));
}

interface OpenTime {
  destination: TimeDestination | null;
  facts: TimeDestinationFacts;
  /** As they were before. */
  times: CardTimes;
}

/** Leaves no line in the card's notes: somebody may be logging the time at this moment. */
async function tellOpenTime(
  { slug, board, card: { id } }: DoneCard,
  span: WorkSpan,
  { destination, facts, times }: OpenTime,
): Promise<void> {
  const message = openTimeMessage(span, destination, facts);
  // Facts take a while, and a card that came back is not finished.
  if (!message || (await board.getCard(id))?.columnId !== DONE_COLUMN) return;
  await writeNotice(slug, id, "time", { issueKey: "", message, at: new Date().toISOString() });
  const { logged } = await noteTold(slug, id, span);
  // Another process may have logged it meanwhile.
  if (logged?.at !== times.logged?.at) await removeNotice(slug, id, ["time"]);
}

/** Null for time that no tracker is waiting for. */
function openTimeMessage(
  { seconds }: WorkSpan,
  destination: TimeDestination | null,
  { available, marrowbyUnknown, note }: TimeDestinationFacts,
): string | null {
  const what = `Time was not logged: ${formatMinutes(Math.round(seconds / 60))} of work.`;
  if (destination) return `${what} Log time sends it to ${TIME_TRACKERS[destination]}.`;
  if (available.length === 0) return null;
  if (available.includes("marrowby") && marrowbyUnknown) return `Time was not logged: ${marrowbyUnknown}.`;
  return note ? `${what} ${note}` : null;
}

/** Nothing that an agent wrote goes out unread. */
async function tellWaitingComment(
  { slug, card: { id, marrowbyIssueKey: issueKey = "" } }: DoneCard,
  session: Readonly<SessionRecord> | null,
): Promise<void> {
  if (!session?.ticketCommentDraft?.text.trim() || session.ticketCommentPosted) return;
  const message = `A comment for ${issueKey} waits. Review it in Log time.`;
  await writeNotice(slug, id, "comment", { issueKey, message, at: new Date().toISOString() });
}
