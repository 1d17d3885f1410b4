import { join } from "node:path";
import { RpcError } from "../../lib/rpc-error.js";
import { readStateFile, updateJsonFile } from "../../store/json-file.js";
import { getDataDir } from "../../store/paths.js";

/** Which agent session made a card: by project slug, then by card id. */
type AgentCards = Record<string, Record<string, string>>;

const agentCardsPath = () => join(getDataDir(), "agent-cards.json");

export async function recordAgentCard(slug: string, session: string, cardId: string): Promise<void> {
  await updateJsonFile<AgentCards>(agentCardsPath(), (cards) => ({
    ...cards,
    [slug]: { ...madeIn(cards, slug), [cardId]: session },
  }));
}

/** The ids of the cards that a session made. */
export async function agentMadeCards(slug: string, session: string): Promise<Set<string>> {
  const { value } = await readStateFile<AgentCards>(agentCardsPath());
  const made = Object.entries(madeIn(value, slug)).filter(([, maker]) => maker === session);
  return new Set(made.map(([cardId]) => cardId));
}

/** An agent works with the cards that it made, and leaves those of people alone. */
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

const MAX_CARDS_PER_SESSION = 50;

/** How many cards each session has made, or is making, since this process began. */
const counts = new Map<string, number>();

/** Sets places aside before the cards are made: a session may ask several times at one moment. */
export function takeCardQuota(session: string, wanted: number): number {
  const count = counts.get(session) ?? 0;
  const granted = Math.max(0, Math.min(wanted, MAX_CARDS_PER_SESSION - count));
  counts.set(session, count + granted);
  return granted;
}

export function giveBackCardQuota(session: string, unused: number): void {
  counts.set(session, Math.max(0, (counts.get(session) ?? 0) - unused));
}
