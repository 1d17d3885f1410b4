import type { PresentationChoices } from "../../../../common/cowork/plans/presentation.js";
import type { CoworkContext } from "../../context.js";
import { requireReadyPlan } from "../plan-item.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

export async function buildPresentation(
  ctx: Context,
  { itemId }: { itemId: string; choices: PresentationChoices },
): Promise<{ html: string }> {
  await requireReadyPlan(ctx, itemId);
  return { html: "" };
}

export async function presentationHtml(
  _ctx: Context,
  _plan: { itemId: string },
): Promise<{ html: string } | null> {
  return null;
}
