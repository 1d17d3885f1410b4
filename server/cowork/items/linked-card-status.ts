import type { LinkedCard } from "../../../common/cowork/linked-card.js";
import { DONE_COLUMN } from "../../../common/records/columns.js";
import type { SessionState } from "../../../common/records/session.js";
import type { AgentsContext } from "../../agents/context.js";
import { shownState } from "../../agents/session/shown-state.js";
import { currentPrompt } from "../../agents/terminal/answer-prompt.js";
import { CardColumns } from "./card-columns.js";

export interface LinkedCardStatus {
  columnId: string;
  /** Absent if the card has no session. */
  sessionState?: SessionState;
  /** What the card's agent is asking. Empty if the question can't be read, absent if there is none. */
  question?: string;
  /** Whether the agent of a card in Done is running again. */
  isResumed?: true;
}

type Context = Pick<
  AgentsContext,
  "getBoardManager" | "getSessionManager" | "hasRecovered" | "terminalManager"
>;

/** The last known columns of cards, by project. Cleared after a sign-out. */
const boards = new Map<string, CardColumns>();

export function forgetCardColumns(): void {
  boards.clear();
}

/** Returns the status of the cards that work on Cowork's items, by card id. Leaves out cards that can't be read. */
export async function linkedCardStatus(
  ctx: Context,
  { cards }: { cards: LinkedCard[] },
): Promise<Record<string, LinkedCardStatus>> {
  const idsBySlug = new Map<string, string[]>();
  for (const { slug, cardId } of cards) idsBySlug.set(slug, [...(idsBySlug.get(slug) ?? []), cardId]);
  const found = await Promise.all(
    [...idsBySlug].map(([slug, ids]) => statusesOf(ctx, slug, ids).catch(() => [])),
  );
  return Object.fromEntries(found.flat());
}

async function statusesOf(ctx: Context, slug: string, ids: string[]): Promise<[string, LinkedCardStatus][]> {
  const [board, sessions] = await Promise.all([
    ctx.getBoardManager(slug),
    ctx.getSessionManager(slug).then((manager) => manager.list()),
  ]);
  const known = boards.get(slug) ?? new CardColumns();
  boards.set(slug, known);
  return [...(await known.of(board, ids))].map(([id, columnId]) => {
    const session = Object.hasOwn(sessions, id) ? sessions[id] : undefined;
    if (!session) return [id, { columnId }];
    const { terminalManager } = ctx;
    const isAlive = terminalManager.isAlive(id);
    const isResumed = isAlive && columnId === DONE_COLUMN;
    const card = { columnId, ...(isResumed && { isResumed }) };
    if (terminalManager.needsInput(id)) {
      const question = currentPrompt(terminalManager, id)?.question ?? "";
      return [id, { ...card, sessionState: "review", question }];
    }
    const state = shownState(ctx, session);
    // If a session is "paused" although its agent is running, the agent waits for its user. So report it as "review".
    const isWaiting = isAlive && state === "paused";
    return [id, { ...card, sessionState: isWaiting ? "review" : state }];
  });
}
