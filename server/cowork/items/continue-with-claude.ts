import { COWORK_BASE_REF } from "../../../common/cowork/cowork-project.js";
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { cutText } from "../../../common/truncate-text.js";
import { type ItemCard, startItemCard } from "../../agents/session/start-item-card.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";
import { ensureCoworkProject } from "./cowork-project.js";
import { linkedCardStatus } from "./linked-card-status.js";

const MAX_TITLE_CHARACTERS = 80;

interface HandOff {
  itemId?: string;
  title: string;
  prompt: string;
}

const starts = new KeyedQueue();

/** Starts an agent that continues a chat or a result. Its tools aren't restricted, unlike those of a chip. */
export function continueWithClaude(ctx: CoworkContext, request: HandOff): Promise<ItemCard> {
  const { itemId } = request;
  if (!itemId) return handOff(ctx, request);
  return starts.run(itemId, async () => {
    await assertNoChat(ctx, itemId);
    return handOff(ctx, request);
  });
}

/**
 * Throws if the item already has a chat. With a second one, the first could no longer be reached, and two agents would
 * work on the same result.
 */
async function assertNoChat(ctx: CoworkContext, itemId: string): Promise<void> {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  if (!item) throw new Error(`CoworkerItem not found: ${itemId}`);
  const linked = linkedCard(item.links);
  if (!linked) return;
  const statuses = await linkedCardStatus(ctx, { cards: [linked] });
  const columnId = statuses[linked.cardId]?.columnId;
  if (columnId === undefined || columnId === "trash") return;
  throw new RpcError("CONFLICT", "This result already has a chat. Open it to continue there.");
}

async function handOff(ctx: CoworkContext, { itemId, title, prompt }: HandOff): Promise<ItemCard> {
  const shortTitle = cutText(title, MAX_TITLE_CHARACTERS);
  return startItemCard(ctx, {
    slug: await ensureCoworkProject(ctx.registry),
    card: {
      title: shortTitle,
      prompt,
      baseRef: COWORK_BASE_REF,
      model: "opus",
      effort: "high",
      autoCommit: false,
    },
    item: itemId || { type: "chat", title: shortTitle, input: { prompt } },
  });
}
