import type { Presentation, PresentationChoices } from "../../../../common/cowork/plans/presentation.js";
import { clientOf, offerOf } from "../../../../common/cowork/plans/published-proposal.js";
import { hasPlan } from "../../../../common/cowork/plans/read-plan.js";
import type { CoworkContext } from "../../context.js";
import { planForClient } from "../client-view.js";
import { storedLook } from "../deck/build-presentation.js";
import { choosePresentationDna } from "../look/choose-look.js";
import { extendOutput, type PlanItem, requireReadyItem } from "../plan-item.js";
import { renderPortalPage } from "./render-portal.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

/**
 * Builds the client's page in the look of the plan's presentation. Picks a look if there is none yet, but never changes
 * an existing one.
 */
export async function buildPortal(
  ctx: Context,
  { itemId, choices }: { itemId: string; choices: PresentationChoices },
): Promise<{ html: string }> {
  const item = await requireReadyItem(ctx, itemId);
  const look = storedLook(item.output) ?? (await firstLook(ctx, itemId, choices));
  return { html: portalOf(item, { dna: look.dna, choices }) };
}

async function firstLook(ctx: Context, itemId: string, choices: PresentationChoices): Promise<Presentation> {
  const presentation = { dna: await choosePresentationDna(itemId, choices), choices };
  // If a presentation was built in the meantime, its look stays.
  const { output } = await extendOutput(ctx, itemId, (stored) =>
    storedLook(stored) ? {} : { presentation },
  );
  return storedLook(output) ?? presentation;
}

/** Returns the client's page of a plan, or of a proposal without a plan. */
export function portalOf(item: PlanItem, look: Presentation): string {
  const { output } = item;
  const proposal = offerOf(item) ?? undefined;
  if (hasPlan(output)) return renderPortalPage({ ...planForClient(output), proposal }, look);
  // The item's title is only for the user, so don't show it to the client.
  const client = clientOf(item);
  const title = client ? `Proposal for ${client}` : "Proposal";
  return renderPortalPage({ ...planForClient(output, client), proposal, title }, look);
}
