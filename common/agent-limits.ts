/** What an agent's tools for the board accept. Texts are in characters. */
export const AGENT_LIMITS = {
  cardsPerCall: 20,
  cardsPerSession: 50,
  title: 200,
  prompt: 20_000,
  baseRef: 250,
  issueKey: 100,
  note: 10_000,
  cardId: 200,
  agent: 100,
  runDescription: 2_000,
  tagIds: 20,
} as const;
