import type { Card } from "../../../common/records/board.js";
import type { SessionRecord, TimeLogged } from "../../../common/records/session.js";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import type { Sending } from "../../../common/time/time-log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import type { MarrowbyCredentials } from "../../store/tokens/marrowby.js";
import type { TimeDestinationFacts } from "./time-settings.js";
import { timeEntryDescription, type WorkSpan } from "./work-span.js";

export interface TimeAutoLogNeeds {
  isOn(slug: string): Promise<boolean>;
  /** Whether the team shares the board. */
  isShared(slug: string): Promise<boolean>;
  facts(slug: string, signal: AbortSignal): Promise<TimeDestinationFacts>;
  teamworkProjectId(slug: string): Promise<number | null>;
  board(slug: string): Promise<ProjectBoard>;
  sessions(slug: string): Promise<{
    get(cardId: string): Promise<Readonly<SessionRecord> | null>;
    setTimeLogged(cardId: string, logged: TimeLogged): Promise<void>;
  }>;
  /** Whether a Focus session tracks the card. */
  isInFocus(cardId: string): Promise<boolean>;
  marrowby(): Promise<MarrowbyCredentials | null>;
  /** Returns who worked on a card. */
  agent(slug: string, cardId: string): Promise<string>;
}

export interface DoneCard {
  slug: string;
  board: ProjectBoard;
  card: Readonly<Card>;
}

/** Tells the user why time wasn't logged. `issueKey` is the ticket that lacks it. */
export class NotLoggedError extends Error {
  constructor(
    message: string,
    readonly issueKey = "",
  ) {
    super(message);
  }
}

/**
 * Logs time on the card's ticket, and returns how many seconds of it Marrowby has. That can be too few if Marrowby
 * already had the entry from an earlier attempt, because it leaves that one unchanged.
 */
export async function logToMarrowby(
  { slug, card }: DoneCard,
  span: WorkSpan,
  { signal }: Sending,
  needs: TimeAutoLogNeeds,
): Promise<number> {
  const { marrowbyIssueKey: key, id: cardId, title } = card;
  if (!key) {
    throw new NotLoggedError(
      "Time was not logged: the card has no Marrowby ticket. Pick one in Log Time on the card.",
    );
  }
  const fail = (reason: string) => new NotLoggedError(`Time was not logged to ${key}: ${reason}`, key);
  const tagIds = span.draft?.tagIds ?? [];
  if (tagIds.length === 0) throw fail(`the ${span.from} left no tags. Log it from the card.`);
  const credentials = await needs.marrowby();
  if (!credentials)
    throw fail("Marrowby is not connected. Connect it in Settings → Connections → Integrations.");

  const [{ createMarrowbyClient }, { classifyMarrowbyError, firstFieldError }] = await Promise.all([
    import("../tickets/marrowby-client.js"),
    import("../tickets/marrowby-error.js"),
  ]);
  const client = createMarrowbyClient(credentials, { signal });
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
    agent: span.agent ?? (await needs.agent(slug, cardId)),
  };
  const { entry: stored, replayed } = await client.logTimeEntry(entry).catch((error: unknown) => {
    const { message, fieldErrors = {} } = classifyMarrowbyError(error);
    throw fail(firstFieldError(fieldErrors) ?? message);
  });
  // Marrowby may have rounded a new entry, so count the whole span.
  return replayed ? stored.time_spent.seconds : span.seconds;
}

/** Logs a span on the card's Teamwork task, or else on the board's Teamwork project. */
export async function logToTeamwork(
  { slug, card }: DoneCard,
  span: WorkSpan,
  sending: Sending,
  needs: TimeAutoLogNeeds,
): Promise<number> {
  const projectId = await needs.teamworkProjectId(slug);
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
    // In UTC, as `TimelogInput` requires with a start time.
    date: span.startedAt.slice(0, 10),
    startTime: span.startedAt.slice(11, 16),
    isBillable: true,
    markTaskComplete: Boolean(ticketId),
  };
  const { postTeamworkTimelog } = await import("../teamwork/log-time.js");
  await postTeamworkTimelog(entry, sending);
  return span.seconds;
}
