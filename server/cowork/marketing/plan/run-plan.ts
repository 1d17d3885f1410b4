import type { MarketingIntake } from "../../../../common/cowork/plans/schemas.js";
import type { ClientBrand } from "../../../../common/records/brand.js";
import type { CoworkerItem } from "../../../../common/records/cowork.js";
import { errorMessage, logFailure } from "../../../lib/log.js";
import { requireCloud } from "../../../store/cloud/require-cloud.js";
import { getBrandProfile } from "../../brand/client-brands.js";
import type { CoworkContext } from "../../context.js";
import { mergeOutput } from "../plan-item.js";
import { generateMarketingPlan } from "./generate-plan.js";

const NO_PLAN = "Couldn't produce the marketing plan. Try rephrasing the task.";

/** Starts to write a plan and returns its item at once. The plan is added to the item minutes later. */
export async function runMarketingPlan(
  ctx: CoworkContext,
  intake: MarketingIntake,
): Promise<Readonly<CoworkerItem>> {
  const profile = await clientProfile(ctx, intake.clientSlug);
  const item = await (await ctx.getCoworkerStore()).create({
    type: "marketing-plan",
    title: `Marketing plan · ${intake.businessName}`,
    input: intake,
  });
  void writePlan(ctx, item.id, intake, profile).catch((error) =>
    logFailure("coworker.runMarketingPlan", "could not keep the plan", error),
  );
  return item;
}

/** Returns the client's brand profile. Null if it can't be read, because a plan without it is better than none. */
async function clientProfile(ctx: CoworkContext, slug: string | undefined): Promise<ClientBrand | null> {
  if (!slug) return null;
  try {
    return await getBrandProfile(requireCloud(ctx), slug);
  } catch {
    return null;
  }
}

async function writePlan(
  ctx: CoworkContext,
  itemId: string,
  intake: MarketingIntake,
  profile: ClientBrand | null,
): Promise<void> {
  const items = await ctx.getCoworkerStore();
  const fail = (error: string) => items.update(itemId, { status: "failed", error });
  try {
    const plan = await generateMarketingPlan(ctx, intake, profile);
    if (plan) {
      await items.update(itemId, ({ output }) => ({
        status: "ready",
        title: `📈 ${plan.title}`,
        output: mergeOutput(output, plan),
      }));
    } else if (!ctx.isClosing) {
      await fail(NO_PLAN);
    }
  } catch (error) {
    // If the server is stopping, don't mark the item as failed, because the work was only interrupted. The next start
    // explains that on the item.
    if (!ctx.isClosing) await fail(errorMessage(error) || "Marketing plan run failed");
  }
}
