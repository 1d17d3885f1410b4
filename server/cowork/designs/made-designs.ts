import { readdir } from "node:fs/promises";
import { cardDesignLink, type DesignLink } from "../../../common/design-link.js";
import { type DesignPage, designPages } from "../../../common/designs/pages.js";
import { isDesignSlug } from "../../../common/designs/slugs.js";
import { cardRequest } from "../../../common/reviews/card-request.js";
import { cardDesignOutputPath } from "../../agents/designs/design-output.js";
import { getSessionContext } from "../../agents/session/card-session.js";
import { recreateWorktree } from "../../agents/session/prepare-workspace.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";

const FEEDBACK_COLUMN = "client-feedback";

/** The pages that a design's agent has written so far. `ready` is false until there is a first page. */
export interface DnaPreview {
  ready: boolean;
  pages: DesignPage[];
  /** The folder of the pages, relative to the address of the card's previews. */
  base: string;
}

export async function dnaPreview(cardId: string, outputSlug?: string): Promise<DnaPreview> {
  const folder = await cardDesignOutputPath(cardId, outputSlug).catch(() => null);
  const files = folder ? await readdir(folder).catch(() => []) : [];
  if (!files.includes("index.html")) return { ready: false, pages: [], base: "" };
  const base = outputSlug && isDesignSlug(outputSlug) ? `${outputSlug}/` : "";
  return { ready: true, pages: designPages(files), base };
}

/** Creates the worktree of a finished design again, so that its pages can be viewed and published. Starts no agent. */
export async function bringDesignBack(
  ctx: CoworkContext,
  { slug, cardId }: { slug: string; cardId: string },
): Promise<{ isBack: boolean }> {
  const project = await ctx.registry.get(slug);
  const session = project && (await getSessionContext(ctx, slug, project, cardId));
  const card = await session?.board.getCard(cardId);
  if (!session || !card) throw new RpcError("NOT_FOUND", `Card "${cardId}" not found`);
  return { isBack: (await recreateWorktree(ctx, { ...session, card })) !== null };
}

interface FeedbackCard {
  cardId: string;
  title: string;
  updatedAt: string;
  feedbackId?: string;
  designLink?: DesignLink;
}

/** Returns clients' feedback on designs that nobody has started to work on yet. */
export async function listDnaReviews(ctx: CoworkContext): Promise<{ slug: string; reviews: FeedbackCard[] }> {
  const slug = await ctx.newDesigns.ensureProject();
  const cards = await (await ctx.getBoardManager(slug)).getCards(FEEDBACK_COLUMN);
  const reviews = cards.map((card) => {
    const request = cardRequest(card);
    const designLink = cardDesignLink(card);
    return {
      cardId: card.id,
      title: card.title,
      updatedAt: card.updatedAt,
      ...(request && { feedbackId: request.id }),
      ...(designLink && { designLink }),
    };
  });
  return { slug, reviews };
}
