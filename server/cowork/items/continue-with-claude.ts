import { COWORK_BASE_REF } from "../../../common/cowork/cowork-project.js";
import { cutText } from "../../../common/truncate-text.js";
import { type ItemCard, startItemCard } from "../../agents/session/start-item-card.js";
import type { CoworkContext } from "../context.js";
import { ensureCoworkProject } from "./cowork-project.js";

const MAX_TITLE_CHARACTERS = 80;

/** Hands a chat or a result to an agent of its own, which may do everything in its folder. */
export async function continueWithClaude(
  ctx: CoworkContext,
  { itemId, title, prompt }: { itemId?: string; title: string; prompt: string },
): Promise<ItemCard> {
  const shortTitle = cutText(title, MAX_TITLE_CHARACTERS);
  if (itemId && !(await (await ctx.getCoworkerStore()).get(itemId))) {
    throw new Error(`CoworkerItem not found: ${itemId}`);
  }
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
