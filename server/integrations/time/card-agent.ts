import { createReadStream } from "node:fs";
import { isObject } from "../../../common/json.js";
import { getAgentDescriptor } from "../../agents/agent/agent-registry.js";
import { findTranscriptById } from "../../agents/agent/transcripts.js";
import type { AgentsContext } from "../../agents/context.js";
import { parseTranscriptLine } from "../../agents/usage/transcript-usage.js";

const PIECE_BYTES = 256 * 1024;

type CardContext = Pick<AgentsContext, "getBoardManager" | "getSessionManager">;

/** Names who worked on a card, for its time entries: the model of its conversation, else what the card says. */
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

/** Conversations reach hundreds of megabytes, and the first answer stands near the beginning. */
async function firstModelOf(transcript: string): Promise<string | null> {
  let rest = "";
  const pieces = createReadStream(transcript, { encoding: "utf8", highWaterMark: PIECE_BYTES });
  for await (const piece of pieces) {
    const lines = `${rest}${piece}`.split("\n");
    rest = lines.pop() ?? "";
    for (const line of lines) {
      const model = modelIn(line);
      if (model) return model;
    }
  }
  return modelIn(rest);
}

function modelIn(line: string): string | null {
  const message = line.includes('"model"') ? parseTranscriptLine(line)?.message : null;
  const { model, usage } = isObject(message) ? message : {};
  // The agent gives errors of its own the name "<synthetic>".
  return isObject(usage) && typeof model === "string" && model !== "<synthetic>" ? model : null;
}
