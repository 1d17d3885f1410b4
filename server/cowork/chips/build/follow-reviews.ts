import type { ChipReview } from "../../../../common/cowork/build-your-own.js";
import type { CoworkContext } from "../../context.js";
import { getCapabilityClient } from "../registry/clients.js";
import { askReviews, type Registry, reviewOf } from "./review-status.js";

/** Marks items as unread once reviewers have published or rejected their chip, even if the chat was closed long ago. */
export async function followReviews(
  ctx: Pick<CoworkContext, "getCoworkerStore" | "config">,
  registry: Registry | null = getCapabilityClient(ctx.config),
): Promise<void> {
  const items = await ctx.getCoworkerStore();
  const waiting = (await items.readAll()).flatMap((item) => {
    const chipId = item.kind === "chip-builder" && !item.archived && item.input.submittedChipId;
    return chipId && !item.links?.reviewedAs ? [{ id: item.id, chipId }] : [];
  });
  if (waiting.length === 0) return;
  const asked = askReviews(registry);
  await asked;
  for (const { id, chipId } of waiting) {
    const reviewedAs = verdictOf(await reviewOf(chipId, asked));
    if (!reviewedAs) continue;
    await items.update(id, ({ links }) => ({ isUnseen: true, links: { ...links, reviewedAs } }));
  }
}

/** Returns "published" or "rejected". Null while the reviewers haven't decided. */
function verdictOf(review: ChipReview | null): string | null {
  if (!review || review.status === "submitted") return null;
  if (review.status === "rejected") return "rejected";
  return review.publishedVersion === null ? null : "published";
}
