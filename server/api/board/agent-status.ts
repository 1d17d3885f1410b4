import { DONE_COLUMN } from "../../../common/records/columns.js";
import type { SessionRecord, SessionState } from "../../../common/records/session.js";
import { hasMoreToDo } from "../../agents/completion/assert-finished.js";
import { wordsOf } from "../../agents/conversation/entry.js";
import { agentTranscriptPath } from "../../agents/conversation/find-conversation.js";
import { lastEntries } from "../../agents/conversation/read-entries.js";
import { shownActivity, shownState } from "../../agents/session/shown-state.js";
import { parseScreenLine } from "../../agents/terminal/agent-screen.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import type { ServerContext } from "../context.js";
import { agentMadeCards } from "./agent-cards.js";

export interface AgentCardStatus {
  id: string;
  title: string;
  column: string;
  session: SessionState | null;
  activity: string | null;
  /** The ids of the unfinished cards that this card waits for. */
  waitsFor: string[];
}

/** Returns the status of the cards that a session has created, oldest first. */
export async function agentCardStatus(
  ctx: ServerContext,
  { slug, session }: { slug: string; session: string },
): Promise<AgentCardStatus[]> {
  const made = await agentMadeCards(slug, session);
  const [board, sessions] = await Promise.all([ctx.getBoardManager(slug), ctx.getSessionManager(slug)]);
  const [cards, columns, dependencies, records] = await Promise.all([
    board.getCards(),
    board.getColumns(),
    board.getDependencies(),
    sessions.list(),
  ]);
  const done = new Set(cards.filter(({ columnId }) => columnId === DONE_COLUMN).map(({ id }) => id));
  const own = cards
    .filter(({ id }) => made.has(id))
    .sort((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt));
  return mapInParallel(own, FILES_AT_ONCE, async ({ id, title, columnId }) => {
    const record = Object.hasOwn(records, id) ? records[id] : undefined;
    return {
      id,
      title,
      column: columns.find((column) => column.id === columnId)?.title ?? columnId,
      session: record ? shownState(ctx, record) : null,
      activity: record ? await activityOf(ctx, record) : null,
      waitsFor: dependencies.filter(({ from, to }) => to === id && !done.has(from)).map(({ from }) => from),
    };
  });
}

const MAX_SAID_CHARACTERS = 500;
/** Enough for a question with its possible answers. */
const MAX_SHOWN_CHARACTERS = 1_500;

/**
 * Returns what a card's agent is doing. If it waits for input, returns what its terminal shows. If it has finished,
 * returns what it said last, because that may be a question that nobody else reads.
 */
async function activityOf(ctx: ServerContext, record: Readonly<SessionRecord>): Promise<string | null> {
  const isThrough = !hasMoreToDo(record);
  const isOnScreen = ctx.terminalManager.needsInput(record.taskId) || (isThrough && !record.claudeSessionId);
  const shown = isOnScreen ? endOfScreen(ctx, record.taskId) : "";
  if (shown) return `Its agent's terminal shows: ${shown}`;
  const said = isThrough ? await lastWordsOf(record) : "";
  return said ? `Its agent said: ${said}` : (shownActivity(ctx, record)?.text ?? null);
}

/**
 * Returns the end of the agent's screen. A menu only appears there, and so does everything that an agent without stored
 * conversations says.
 */
function endOfScreen({ terminalManager }: ServerContext, cardId: string): string {
  if (!terminalManager.isAlive(cardId)) return "";
  const lines = terminalManager.screenText(cardId).split("\n").map(parseScreenLine);
  const words = lines.filter(({ blank, rule }) => !blank && !rule).map(({ text }) => text);
  return words.join("\n").slice(-MAX_SHOWN_CHARACTERS).trimStart();
}

async function lastWordsOf(record: Readonly<SessionRecord>): Promise<string> {
  // Without the conversation's id, we might read another conversation in the same folder.
  if (!record.claudeSessionId) return "";
  try {
    const path = await agentTranscriptPath(record);
    const entries = path ? await lastEntries(path) : [];
    const answers = entries.filter(({ speaker, isSidechain }) => speaker === "assistant" && !isSidechain);
    const last = answers.map(wordsOf).findLast((words) => words.trim() !== "") ?? "";
    // Keep the end of a long answer, because a question would be there.
    return last.trim().slice(-MAX_SAID_CHARACTERS).trimStart();
  } catch {
    return "";
  }
}
