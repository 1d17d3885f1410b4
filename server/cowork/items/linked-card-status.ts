import type { SessionState } from "../../../common/records/session.js";
import type { AgentsContext } from "../../agents/context.js";
import { shownState } from "../../agents/session/shown-state.js";

export interface LinkedCardStatus {
  columnId: string;
  /** Absent while the card has no session. */
  sessionState?: SessionState;
}

type Context = Pick<
  AgentsContext,
  "getBoardManager" | "getSessionManager" | "hasRecovered" | "terminalManager"
>;

/** Where the cards stand that work on Cowork's items, by card id. What can't be read is missing. */
export async function linkedCardStatus(
  ctx: Context,
  { cards }: { cards: { slug: string; cardId: string }[] },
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
  const cards = await Promise.all(ids.map((id) => board.getCard(id)));
  return cards.flatMap((card) => {
    if (!card) return [];
    const session = Object.hasOwn(sessions, card.id) ? sessions[card.id] : undefined;
    return [
      [card.id, { columnId: card.columnId, ...(session && { sessionState: shownState(ctx, session) }) }],
    ];
  });
}
