/*
 * Turns the answers and the pasted list of an outreach batch into a preview, then into cards, and
 * later turns measured failures into correction briefs. The preview and the creation use the same
 * checks and the same parser, so they agree on which prospects count. Creation doesn't rely on an
 * earlier preview and checks the answers again. The card title links separate runs: it is how a
 * second run recognises the prospects that already have a card.
 */
import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { chooseBase } from "../../agents/cards/choose-base.js";
import { type CardMakerContext, createCard } from "../../agents/cards/create-card.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { correctionBrief, type MeasuredBuild, prospectBrief } from "./prospect-brief.js";
import {
  batchSizeWarning,
  missingAnswers,
  type OutreachInput,
  outreachCardTitle,
  parseProspects,
  previewUrl,
} from "./prospects.js";

/** Previews the cards of a batch, and lists the questions that the user hasn't answered yet. */
export function planOutreach(input: OutreachInput) {
  const missing = missingAnswers(input);
  const { prospects, rejected, duplicates } = parseProspects(input.prospects);
  // The preview stays empty until there is a host, as it would otherwise be a bare path. A size
  // warning doesn't affect "ready", so a large batch is still allowed.
  return {
    missing,
    rejected,
    duplicates,
    sizeWarning: batchSizeWarning(prospects.length),
    prospects: prospects.map((prospect) => ({
      ...prospect,
      workspace: outreachCardTitle(prospect),
      preview: input.previewHost.trim() ? previewUrl(input.previewHost, prospect) : "",
    })),
    ready: missing.length === 0 && prospects.length > 0,
  };
}

/**
 * Creates one card for each prospect but starts none. Skips prospects that already have an unfinished card, otherwise
 * two agents would write to the same stranger.
 */
export async function createBatch(
  ctx: CardMakerContext,
  input: OutreachInput & { slug: string; columnId: string; baseRef?: string | undefined },
) {
  const missing = missingAnswers(input);
  if (missing.length > 0) {
    const labels = missing.map(({ label }) => label).join(", ");
    throw new RpcError("BAD_REQUEST", `Answer these first: ${labels}`);
  }
  const { prospects } = parseProspects(input.prospects);
  if (prospects.length === 0) throw new RpcError("BAD_REQUEST", "No usable prospects.");
  const { slug } = input;
  // Uses "||" so that a blank value also falls back to chooseBase. The base is settled once,
  // before the loop, so all cards of the batch start from the same one.
  const baseRef = input.baseRef?.trim() || (await chooseBase(ctx, await ctx.registry.get(slug), "batch"));
  // Read once and not updated in the loop. That is enough because the parser returns each slug
  // once, so two prospects of one batch can't share a title.
  const waiting = await waitingCards(ctx, slug);
  const existing: string[] = [];
  const created: { slug: string; host: string; cardId: string }[] = [];
  const failed: { host: string; url: string; error: string }[] = [];
  for (const prospect of prospects) {
    // Must build the title exactly as the card below does. If the two differed, a repeated request
    // would create second cards.
    if (waiting.has(outreachCardTitle(prospect))) {
      existing.push(prospect.host);
      continue;
    }
    // One failure is recorded and the loop goes on. The user can then submit the same list again:
    // the cards that were created are found as existing, and only the rest are tried.
    try {
      const { id } = await createCard(ctx, {
        slug,
        origin: "batch",
        card: {
          title: outreachCardTitle(prospect),
          prompt: prospectBrief(prospect, input),
          columnId: input.columnId,
          baseRef,
        },
      });
      created.push({ slug: prospect.slug, host: prospect.host, cardId: id });
    } catch (error) {
      failed.push({ host: prospect.host, url: prospect.url, error: errorMessage(error) });
    }
  }
  // "expected" equals created, existing and failed together. With one existing and one new card it
  // is 2, and "allCreated" is still true because nothing failed.
  return { created, existing, failed, expected: prospects.length, allCreated: failed.length === 0 };
}

async function waitingCards(ctx: CardMakerContext, slug: string): Promise<Set<string>> {
  const board = await ctx.getBoardManager(slug);
  // Cards in the trash or done columns don't block a prospect, so it can get a new card after its
  // old one ended there.
  const cards = await board.getCards(undefined, { excludeColumns: [TRASH_COLUMN, DONE_COLUMN] });
  return new Set(cards.map(({ title }) => title));
}

export function correctionBriefs({ builds }: { builds: readonly MeasuredBuild[] }) {
  // Each build lands in exactly one of the two lists. The slug and card id travel with the brief
  // so that the caller can match it to its card.
  const briefs: { slug: string; cardId?: string | undefined; brief: string }[] = [];
  const skipped: string[] = [];
  for (const build of builds) {
    const brief = correctionBrief(build);
    if (brief === null) skipped.push(build.slug);
    else briefs.push({ slug: build.slug, cardId: build.cardId, brief });
  }
  return { briefs, skipped };
}
