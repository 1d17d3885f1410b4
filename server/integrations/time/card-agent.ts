import { getAgentDescriptor } from "../../agents/agent/agent-registry.js";
import type { AgentsContext } from "../../agents/context.js";
import { findTranscriptById } from "../../agents/conversation/find-conversation.js";
import { piecesOf } from "../../agents/conversation/read-entries.js";

type CardContext = Pick<AgentsContext, "getBoardManager" | "getSessionManager">;

/** Returns who worked on a card, for its time entries: the model of its conversation, or else what the card says. */
export async function cardAgent(ctx: CardContext, slug: string, cardId: string): Promise<string> {
  const model = await modelOfSession(ctx, slug, cardId).catch(() => null);
  if (model) return model;
  const card = await ctx
    .getBoardManager(slug)
    .then((board) => board.getCard(cardId))
    .catch(() => null);
  return card?.model?.trim() || getAgentDescriptor(card?.agent).id;
}

async function modelOfSession(ctx: CardContext, slug: string, cardId: string): Promise<string | null> {
  const session = await (await ctx.getSessionManager(slug)).get(cardId);
  const transcript = await findTranscriptById(session?.claudeSessionId);
  return transcript && firstModelOf(transcript);
}

/**
 * Returns the model of the transcript's first answer. Null if there is none. Reads the file in pieces, because that
 * answer is near the beginning.
 */
async function firstModelOf(transcript: string): Promise<string | null> {
  for await (const entries of piecesOf(transcript)) {
    const model = entries.find(({ use }) => use?.model)?.use?.model;
    if (model) return model;
  }
  return null;
}
