import { join } from "node:path";
import { AGENT_LIMITS } from "../../../common/agent-limits.js";
import { RpcError } from "../../lib/rpc-error.js";
import { readStateFile, updateJsonFile } from "../../store/json-file.js";
import { getDataDir } from "../../store/paths.js";

/** Which agent session created a card, by project slug and card id. */
type AgentCards = Record<string, Record<string, string>>;

const agentCardsPath = () => join(getDataDir(), "agent-cards.json");

export async function recordAgentCard(slug: string, session: string, cardId: string): Promise<void> {
  await updateJsonFile<AgentCards>(agentCardsPath(), (cards) => ({
    ...cards,
    [slug]: { ...madeIn(cards, slug), [cardId]: session },
  }));
}

/** Returns the ids of the cards that a session has created. */
export async function agentMadeCards(slug: string, session: string): Promise<Set<string>> {
  const { value } = await readStateFile<AgentCards>(agentCardsPath());
  const made = Object.entries(madeIn(value, slug)).filter(([, maker]) => maker === session);
  return new Set(made.map(([cardId]) => cardId));
}

/** Throws if the session didn't create all of these cards, because an agent must leave all other cards alone. */
export async function assertAgentMadeCards(
  slug: string,
  session: string,
  cardIds: readonly string[],
): Promise<void> {
  const made = await agentMadeCards(slug, session);
  const foreign = cardIds.find((id) => !made.has(id));
  if (foreign === undefined) return;
  throw new RpcError(
    "FORBIDDEN",
    `Card ${foreign} was not made by this session; it can run only the cards it made`,
  );
}

function madeIn(cards: AgentCards | null, slug: string): Record<string, string> {
  return (cards && Object.hasOwn(cards, slug) && cards[slug]) || {};
}

/** The number of cards that each session has created, or is creating, since this process started. */
const counts = new Map<string, number>();

/**
 * Returns how many of the wanted cards a session may still create. Counts them before they exist, because a session may
 * send several requests at once.
 */
export function takeCardQuota(session: string, wanted: number): number {
  const count = counts.get(session) ?? 0;
  const granted = Math.max(0, Math.min(wanted, AGENT_LIMITS.cardsPerSession - count));
  counts.set(session, count + granted);
  return granted;
}

export function giveBackCardQuota(session: string, unused: number): void {
  counts.set(session, Math.max(0, (counts.get(session) ?? 0) - unused));
}
