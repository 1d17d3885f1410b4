import type { Presentation, PresentationChoices } from "../../../../common/cowork/plans/presentation.js";
import { hasPlan } from "../../../../common/cowork/plans/read-plan.js";
import { presentationSchema } from "../../../../common/cowork/plans/schemas.js";
import type { JsonObject } from "../../../../common/json.js";
import type { CoworkContext } from "../../context.js";
import { planForClient } from "../client-view.js";
import { choosePresentationDna } from "../look/choose-look.js";
import { extendOutput, requireReadyPlan } from "../plan-item.js";
import { renderPresentationPage } from "./render-page.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

/** Builds a plan's presentation with a new look. Also returns the former look, in case the user prefers it. */
export async function buildPresentation(
  ctx: Context,
  { itemId, choices }: { itemId: string; choices: PresentationChoices },
): Promise<{ html: string; former: Presentation | null }> {
  await requireReadyPlan(ctx, itemId);
  const presentation = { dna: await choosePresentationDna(itemId, choices), choices };
  let former: Presentation | null = null;
  const { output } = await extendOutput(ctx, itemId, (stored) => {
    former = storedLook(stored);
    return { presentation };
  });
  return { html: renderPresentationPage(planForClient(output), presentation), former };
}

export async function restorePresentation(
  ctx: Context,
  { itemId, presentation }: { itemId: string; presentation: Presentation },
): Promise<{ html: string }> {
  await requireReadyPlan(ctx, itemId);
  const { output } = await extendOutput(ctx, itemId, { presentation });
  return { html: renderPresentationPage(planForClient(output), presentation) };
}

/** Returns the last presentation, with everything that was added to the plan since. Null if there is none. */
export async function presentationHtml(
  ctx: Context,
  { itemId }: { itemId: string },
): Promise<{ html: string } | null> {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  const html = item?.type === "marketing-plan" ? deckOf(item.output) : null;
  return html === null ? null : { html };
}

/** Returns the plan's presentation. Null if it was never built. */
export function deckOf(output: unknown): string | null {
  const look = hasPlan(output) ? storedLook(output) : null;
  return look && renderPresentationPage(planForClient(output), look);
}

/** Returns the look of the last presentation. Null if there is none. */
export function storedLook({ presentation }: JsonObject): Presentation | null {
  return presentationSchema.safeParse(presentation).data ?? null;
}
