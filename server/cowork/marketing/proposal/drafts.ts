import { type Proposal, readProposal } from "../../../../common/cowork/plans/proposal.js";
import type { ProposalDraft } from "../../../../common/cowork/plans/schemas.js";
import { KeyedQueue } from "../../../lib/keyed-queue.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkContext } from "../../context.js";
import { extended, extendOutput, isPlanRequest, outputOf, requirePlanItem } from "../plan-item.js";
import { enhanceProposalNarratives } from "./enhance-narratives.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

export interface DraftToSave {
  /** Absent until a first save has been answered. */
  itemId?: string;
  /**
   * Chosen by whoever writes. A save without an item id joins the item that this intake has made before, and so does one
   * whose item has been deleted elsewhere: what is typed outlives that.
   */
  intakeKey?: string;
  title?: string;
  content: ProposalDraft;
}

export const UNTITLED_PROPOSAL = "Untitled proposal";

const intakes = new KeyedQueue();

export async function saveProposalDraft(
  ctx: Context,
  { itemId, intakeKey, title, content }: DraftToSave,
): Promise<{ itemId: string }> {
  const items = await ctx.getCoworkerStore();
  if (itemId && !(intakeKey && (await items.get(itemId)) === null)) {
    await requirePlanItem(ctx, itemId);
    await extendOutput(ctx, itemId, { proposalDraft: content });
    return { itemId };
  }
  const create = async () => {
    const { id } = await items.create({
      type: "marketing-plan",
      title: title?.trim() || UNTITLED_PROPOSAL,
      input: {},
      output: { proposalDraft: content },
      ...(intakeKey && { links: { intakeKey } }),
    });
    return { itemId: id };
  };
  if (!intakeKey) return create();
  // The answer of its first save may be lost, or not there yet when the page closes.
  return intakes.run(intakeKey, async () => {
    const made = (await items.readAll()).find(({ links }) => links?.intakeKey === intakeKey);
    if (!made) return create();
    await extendOutput(ctx, made.id, { proposalDraft: content });
    return { itemId: made.id };
  });
}

export async function getProposalDraft(
  ctx: Context,
  { itemId }: { itemId: string },
): Promise<{ content: Proposal | null }> {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  const isPlan = item?.type === "marketing-plan";
  return { content: isPlan ? readProposal(outputOf(item).proposalDraft) : null };
}

/** Has an agent polish the wording of a draft. The facts stay as they were typed. */
export async function professionalizeProposal(
  ctx: Context,
  { itemId }: { itemId: string },
): Promise<{ proposal: Proposal }> {
  const item = await requirePlanItem(ctx, itemId);
  if (!item.output) throw new RpcError("BAD_REQUEST", "Not a marketing plan.");
  const draft = readProposal(outputOf(item).proposalDraft);
  if (!draft) {
    throw new RpcError("BAD_REQUEST", "No proposal draft to professionalize. Fill the intake first.");
  }
  const proposal = await enhanceProposalNarratives(draft);
  await (await ctx.getCoworkerStore()).update(itemId, ({ input, output }) => ({
    output: extended(output, { proposal }),
    // Nothing else will finish the item of a proposal. That of a plan waits for the plan.
    ...(!isPlanRequest(input) && { status: "ready", error: undefined }),
  }));
  return { proposal };
}
