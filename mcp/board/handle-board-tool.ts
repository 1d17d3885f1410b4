/*
 * Runs one board tool for an agent and returns the text that the agent reads. A call is looked up
 * by its name, and its handler checks the unknown arguments, awaits the board's API and answers
 * with JSON or a sentence. Bad arguments are thrown as errors before the API is asked to change
 * anything. Nothing is remembered between calls, so limits and card states come from the API's
 * answers.
 */
import { AGENT_LIMITS } from "../../common/agent-limits.js";
import { counted } from "../../common/counted.js";
import { DONE_COLUMN, isClosed, TRASH_COLUMN } from "../../common/records/columns.js";
import type { BoardApi, NewCards, TimeDraft } from "./board-api.js";
import { AGENT_TAG, type BoardToolName } from "./board-tools.js";

interface Call {
  api: BoardApi;
  /** The card of the agent that calls the tool. Undefined if it has none. */
  ownCard: string | undefined;
  /**
   * Values come unchecked from the agent, so handlers narrow them, mostly with isText, before they
   * use them.
   */
  args: Record<string, unknown>;
  /** Adds a separate text after the result, so that the result itself stays valid JSON. */
  tellBeside: (text: string) => void;
}

type Handler = (call: Call) => Promise<string>;

/**
 * The Record type makes compiling fail if a name in BoardToolName has no handler here.
 */
const HANDLERS: Record<BoardToolName, Handler> = {
  board_list_cards: listCards,
  board_get_card: getCard,
  board_create_cards: createCards,
  board_add_note: addNote,
  board_card_status: async ({ api }) => asJson(await api.cardStatus()),
  board_add_dependency: addDependency,
  board_start_card: startCard,
  board_complete_card: completeCard,
  board_run_start: startRun,
  board_run_end: endRun,
};
/** A map, because agents can ask for any name, such as "toString". */
const handlers = new Map<string, Handler>(Object.entries(HANDLERS));

/** Returns the text of the result. If the call fails, throws an error whose message is meant for the agent. */
export async function handleBoardTool(
  api: BoardApi,
  ownCard: string | undefined,
  name: string,
  args: Record<string, unknown>,
  tellBeside: (text: string) => void = () => undefined,
): Promise<string> {
  const handle = handlers.get(name);
  if (!handle) throw new Error(`Unknown tool: ${name}`);
  // Because this function is async, an unknown name and a failing handler both reach the caller as
  // a rejected promise.
  return handle({ api, ownCard, args, tellBeside });
}

/**
 * If there are more cards than this, finished ones are left out, because they would fill much of the agent's context.
 */
const MAX_LISTED = 200;

async function listCards({ api, args, tellBeside }: Call): Promise<string> {
  const titleOf = await columnTitles(api);
  // A missing filter becomes "". Every text includes "", so without a search each card passes that
  // test.
  const [wanted, search] = [filterOf(args.column), filterOf(args.search)];
  const all = await api.getCards();
  // With 200 cards nothing is cut, with 201 it is. Either filter turns the cut off, so a search
  // looks through finished cards too.
  const isCut = !wanted && !search && all.length > MAX_LISTED;
  const cards = (isCut ? all.filter(({ columnId }) => !isClosed(columnId)) : all).filter(
    ({ columnId, title, prompt }) =>
      (!wanted || titleOf(columnId).toLowerCase() === wanted) &&
      `${title}\n${prompt}`.toLowerCase().includes(search),
  );
  // A missing owner becomes null, because JSON.stringify would drop an undefined key.
  const summaries = cards.map(({ id, title, columnId, primaryAssigneeName, tags }) => ({
    id,
    title,
    column: titleOf(columnId),
    owner: primaryAssigneeName ?? null,
    byClaude: tags?.includes(AGENT_TAG) ?? false,
  }));
  // Counts from the full list, not the filtered one. With 201 open cards isCut is true, yet
  // nothing is left out, so the text is empty and isn't sent.
  const leftOut = isCut ? describeLeftOut(all, titleOf) : "";
  if (leftOut) tellBeside(leftOut);
  return asJson(summaries);
}

/** Says how many finished cards are left out. Empty if all cards are open. */
function describeLeftOut(
  cards: readonly { columnId: string }[],
  titleOf: (columnId: string) => string,
): string {
  const over = [DONE_COLUMN, TRASH_COLUMN].map((id) => ({
    count: cards.filter(({ columnId }) => columnId === id).length,
    title: id === TRASH_COLUMN ? "Trash" : titleOf(id),
  }));
  const left = over.filter(({ count }) => count > 0).map(({ count, title }) => `${count} in ${title}`);
  // A string pattern replaces only the first match: "12 in Done and 3 in Trash" becomes "12 cards
  // in Done and 3 in Trash".
  const text = left.join(" and ").replace(" in ", " cards in ");
  return text && `${text} are left out. Ask with column or search.`;
}

function filterOf(value: unknown): string {
  return typeof value === "string" ? value.trim().toLowerCase() : "";
}

async function getCard({ api, args: { cardId } }: Call): Promise<string> {
  const titleOf = await columnTitles(api);
  // An id that is missing, empty or not text is never sent to the API. It ends in the same error
  // as an unknown card.
  const card = typeof cardId === "string" && cardId ? await api.getCard(cardId) : null;
  if (!card) throw new Error(`No card ${cardId} on this board.`);
  const { id, title, columnId, prompt, notes = "" } = card;
  return asJson({ id, title, column: titleOf(columnId), prompt, notes });
}

/**
 * Fetches the columns once and returns a lookup, so that listing many cards needs one request for
 * titles. A column that isn't found shows its id.
 */
async function columnTitles(api: BoardApi): Promise<(columnId: string) => string> {
  const columns = await api.getColumns();
  return (columnId) => columns.find(({ id }) => id === columnId)?.title ?? columnId;
}

async function createCards({ api, ownCard, args }: Call): Promise<string> {
  // An unusable baseRef is passed on as undefined, while an unusable title or prompt fails the
  // call.
  const baseRef = isText(args.baseRef, AGENT_LIMITS.baseRef) ? args.baseRef.trim() : undefined;
  const cards = newCardsOf(args.cards);
  // A partial result is told, not thrown, so that the agent learns which cards exist and repeats
  // only the others. Cards over the session's limit are counted separately, because repeating
  // those doesn't help.
  const { created, refused, notMade } = await api.createCards(cards, baseRef, ownCard);
  const made = counted(created.length, "card");
  const names = created.map(({ id, title }) => `${id} ${title}`).join(", ");
  const limit = `this session has made the most cards it may (${AGENT_LIMITS.cardsPerSession})`;
  const rest = refused > 0 ? ` ${refused} more were refused: ${limit}.` : "";
  const failure = notMade
    ? ` ${notMade.count} more were not made: ${notMade.reason} Try again with these alone.`
    : "";
  return `Created ${made} in Backlog: ${names}.${failure}${rest}`;
}

function newCardsOf(cards: unknown): NewCards {
  if (!Array.isArray(cards) || cards.length < 1 || cards.length > AGENT_LIMITS.cardsPerCall) {
    throw new Error(`Give 1 to ${AGENT_LIMITS.cardsPerCall} cards.`);
  }
  return cards.map((card: unknown) => {
    // Object() turns null or a number into an object, so taking the fields apart can't throw. The
    // title is then undefined, and the check below refuses the card.
    const { title, prompt, marrowbyIssueKey }: Record<string, unknown> = Object(card);
    if (!isText(title, AGENT_LIMITS.title) || !isText(prompt, AGENT_LIMITS.prompt)) {
      // One bad card refuses the whole list, before any card is created. The numbers in this text
      // are written out and don't follow AGENT_LIMITS.
      throw new Error("Every card needs a title (up to 200 characters) and a prompt (up to 20,000).");
    }
    const ticket = isText(marrowbyIssueKey, AGENT_LIMITS.issueKey) ? marrowbyIssueKey.trim() : undefined;
    return { title: title.trim(), prompt: prompt.trim(), marrowbyIssueKey: ticket };
  });
}

async function addNote({ api, ownCard, args: { text } }: Call): Promise<string> {
  // The tool takes no card id: a session can only note on its own card.
  if (!ownCard) throw new Error("This session has no card of its own to note on.");
  if (!isText(text, AGENT_LIMITS.note)) throw new Error("Give the note's text (up to 10,000 characters).");
  await api.addNote(ownCard, text);
  return `Added the note to card ${ownCard}.`;
}

async function addDependency({ api, args: { cardId, after } }: Call): Promise<string> {
  if (!isText(cardId, AGENT_LIMITS.cardId) || !isText(after, AGENT_LIMITS.cardId)) {
    throw new Error("Give cardId (the card that waits) and after (the card it waits for).");
  }
  const { isDone } = await api.addDependency(cardId, after);
  // Nothing is left to wait for if the other card is done, so the agent is told to start this one
  // itself.
  const how = isDone ? ` ${after} is done already: start ${cardId} with board_start_card.` : "";
  return `Card ${cardId} now waits for ${after}.${how}`;
}

async function startCard({ api, args }: Call): Promise<string> {
  const cardId = cardIdOf(args);
  await api.startCard(cardId);
  return `Started card ${cardId}. Follow it with board_card_status.`;
}

async function completeCard({ api, args }: Call): Promise<string> {
  const cardId = cardIdOf(args);
  const { isUnmerged, note } = await api.completeCard(cardId);
  const merged = isUnmerged ? "" : " and its branch is merged";
  return `Completed card ${cardId}: it is in Done${merged}.${note ? ` ${note}` : ""}`;
}

async function startRun({ api, args }: Call): Promise<string> {
  const cardId = cardIdOf(args);
  const { agent } = args;
  // The agent may be left out, but a value that is given must be valid.
  if (agent !== undefined && !isText(agent, AGENT_LIMITS.agent)) {
    throw new Error("The agent is text of up to 100 characters, such as a model id.");
  }
  const { startedAt } = await api.runStart(cardId, agent?.trim());
  return `Run on card ${cardId} started at ${startedAt}. Call board_run_end when the agent finishes.`;
}

async function endRun({ api, args }: Call): Promise<string> {
  const cardId = cardIdOf(args);
  // The draft is checked before runEnd is called, so a bad description or tag list doesn't end the
  // run.
  const { endedAt, isDone } = await api.runEnd(cardId, timeDraftOf(args));
  const now = isDone ? " The card is already in Done, so Plenara logs the time now or asks the user." : "";
  return `Run on card ${cardId} ended at ${endedAt}. Its time is logged when the card reaches Done.${now}`;
}

function timeDraftOf({ description, tagIds }: Call["args"]): TimeDraft {
  if (description !== undefined && !isText(description, AGENT_LIMITS.runDescription)) {
    throw new Error("The description is text of up to 2,000 characters.");
  }
  if (tagIds !== undefined && !areTagIds(tagIds)) {
    throw new Error("tagIds is a list of up to 20 Marrowby tag ids (whole numbers).");
  }
  return { description, tagIds };
}

function areTagIds(value: unknown): value is number[] {
  // Refuses 0, -3 and 1.5. An empty list of tags is accepted.
  const isTagId = (id: unknown) => typeof id === "number" && Number.isSafeInteger(id) && id > 0;
  return Array.isArray(value) && value.length <= AGENT_LIMITS.tagIds && value.every(isTagId);
}

function cardIdOf({ cardId }: Call["args"]): string {
  if (!isText(cardId, AGENT_LIMITS.cardId)) throw new Error("Give the cardId.");
  return cardId;
}

/** Spaces alone don't count as text. */
function isText(value: unknown, longest: number): value is string {
  // The length includes spaces at the ends, which some callers trim only afterwards. With a limit
  // of 200, 200 letters and a space are refused.
  return typeof value === "string" && value.trim() !== "" && value.length <= longest;
}

function asJson(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
