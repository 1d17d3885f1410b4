import type { Card } from "../../../common/records/board.js";
import type { SessionRecord, TimeLogged } from "../../../common/records/session.js";
import { sessionTimeStart, timeLogEntryId } from "../../../common/time/time-log.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import type { MarrowbyCredentials } from "../../store/tokens/marrowby.js";
import { CardWork } from "../card-work.js";
import { isEntryUnsure } from "../teamwork/entry-unsure.js";
import type { TimelogInput } from "../teamwork/log-time.js";
import { noteOnCard } from "../tickets/note-on-card.js";
import { removeNotice } from "../tickets/notices.js";
import { markAgentRunLogged, readAgentRun } from "./agent-runs.js";
import { chooseTimeDestination, type TimeDestination, type TimeDestinationFacts } from "./time-settings.js";
import { timeEntryDescription, type WorkSpan, workSpanOf } from "./work-span.js";

export interface TimeAutoLogNeeds {
  isOn(slug: string): Promise<boolean>;
  facts(slug: string, signal: AbortSignal): Promise<TimeDestinationFacts>;
  teamworkProjectId(slug: string): Promise<number | null>;
  sessions(slug: string): Promise<{
    get(cardId: string): Promise<Readonly<SessionRecord> | null>;
    setTimeLogged(cardId: string, logged: TimeLogged): Promise<void>;
  }>;
  marrowby(): Promise<MarrowbyCredentials | null>;
  /** Names who worked on a card. */
  agent(slug: string, cardId: string): Promise<string>;
  teamwork(input: TimelogInput, signal: AbortSignal): Promise<unknown>;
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

/** Logs the time of cards that reach Done, where the user wants that. */
export class TimeAutoLog {
  private readonly work = new CardWork();

  constructor(private readonly needs: TimeAutoLogNeeds) {}

  /** Returns at once. */
  cardDone(slug: string, board: ProjectBoard, cardId: string): void {
    const log = async () => {
      try {
        await this.log(slug, board, cardId);
      } catch (error) {
        if (error instanceof NotLoggedError) {
          const { issueKey, message } = error;
          await noteOnCard("time", { slug, board, cardId, issueKey, message });
        } else logWarning("time-auto-log", `${slug}/${cardId}: ${errorMessage(error)}`);
      }
    };
    void this.work.run(slug, cardId, log);
  }

  idle(limitMs?: number): Promise<void> {
    return this.work.idle(limitMs);
  }

  /** Notes that a person has logged the card's time, so that it is not logged once more. */
  async loggedFromDialog(slug: string, cardId: string, destination: TimeDestination): Promise<void> {
    const session = await (await this.needs.sessions(slug)).get(cardId);
    const run = session?.startedAt ? null : await readAgentRun(slug, cardId);
    const start = session?.startedAt ? sessionTimeStart(session) : run?.startedAt;
    if (start) {
      const from = run ? "agent run" : "session";
      await this.markLogged(slug, cardId, { from, entryId: timeLogEntryId(cardId, start) }, destination);
    } else await removeNotice(slug, cardId, ["time"]);
  }

  private async log(slug: string, board: ProjectBoard, cardId: string): Promise<void> {
    if (!(await this.needs.isOn(slug))) return;
    const card = await board.getCard(cardId);
    if (!card) return;
    const [session, run, facts] = await Promise.all([
      this.needs.sessions(slug).then((sessions) => sessions.get(cardId)),
      readAgentRun(slug, cardId),
      this.needs.facts(slug, this.work.signal),
    ]);
    const span = workSpanOf(card, session, run, new Date());
    if (!span) return;
    const destination = chooseTimeDestination(facts, { hasTicket: Boolean(card.marrowbyIssueKey) });
    // The time may belong to the ticket service, and must not go elsewhere for want of an answer.
    if (facts.marrowbyUnknown && destination !== "marrowby") {
      throw new NotLoggedError(`Time was not logged: ${facts.marrowbyUnknown}.`);
    }
    if (destination === "marrowby") await this.logToMarrowby({ slug, board, card }, span);
    else if (destination === "teamwork") await this.logToTeamwork({ slug, board, card }, span);
    else return;
    await this.markLogged(slug, cardId, span, destination);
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
    const { id: cardId, teamworkTicketId: ticketId } = card;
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
      if (isEntryUnsure(error)) await this.keepEntry(slug, cardId, span, "teamwork");
      const reason = errorMessage(error).replace(/\.$/, "");
      throw new NotLoggedError(`Time was not logged to Teamwork: ${reason}.`);
    });
  }

  private async markLogged(
    slug: string,
    cardId: string,
    span: Pick<WorkSpan, "from" | "entryId">,
    destination: TimeDestination,
  ): Promise<void> {
    await this.keepEntry(slug, cardId, span, destination);
    await removeNotice(slug, cardId, ["time"]);
  }

  /** From then on nothing logs the span by itself. */
  private async keepEntry(
    slug: string,
    cardId: string,
    { from, entryId }: Pick<WorkSpan, "from" | "entryId">,
    destination: TimeDestination,
  ): Promise<void> {
    const logged: TimeLogged = { entryId, destination, at: new Date().toISOString() };
    if (from === "session") await (await this.needs.sessions(slug)).setTimeLogged(cardId, logged);
    else await markAgentRunLogged(slug, cardId, logged);
  }
}
