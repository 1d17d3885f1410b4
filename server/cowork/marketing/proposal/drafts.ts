import { type Proposal, readProposal, wordingOf } from "../../../../common/cowork/plans/proposal.js";
import { clientOf, draftOf, UNTITLED_PROPOSAL } from "../../../../common/cowork/plans/published-proposal.js";
import type { ProposalDraft } from "../../../../common/cowork/plans/schemas.js";
import type { CoworkItem } from "../../../../common/records/cowork-items.js";
import { mergeEdits } from "../../../lib/edits/merge-edits.js";
import { KeyedQueue } from "../../../lib/keyed-queue.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkContext } from "../../context.js";
import { mergeOutput, outputOf, requirePlanItem } from "../plan-item.js";
import { enhanceProposalNarratives } from "./enhance-narratives.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

export interface DraftToSave {
  /** Absent until the first save has returned. */
  itemId?: string;
  /**
   * Identifies the form that the user is typing into. A save without `itemId` uses it to find the item of an earlier
   * save. If that item was deleted elsewhere, the text is saved in a new item.
   */
  intakeKey?: string;
  title?: string;
  content: ProposalDraft;
  /** The draft from which the user's editing started. Changes that others have made since then stay. */
  began?: ProposalDraft;
}

const intakes = new KeyedQueue();

export async function saveProposalDraft(
  ctx: Context,
  { itemId, intakeKey, title, content, began }: DraftToSave,
): Promise<{ itemId: string }> {
  const items = await ctx.getCoworkerStore();
  if (itemId && !(intakeKey && (await items.get(itemId)) === null)) {
    await storeDraft(ctx, await requirePlanItem(ctx, itemId), content, began);
    return { itemId };
  }
  const create = async () => {
    const { id } = await items.create({
      type: "marketing-plan",
      title: title?.trim() || content.client?.trim() || UNTITLED_PROPOSAL,
      input: {},
      output: { proposalDraft: content },
      ...(intakeKey && { links: { intakeKey } }),
    });
    return { itemId: id };
  };
  if (!intakeKey) return create();
  // Find the item by its form, because the response to the first save may be lost, or may come after the page has
  // closed.
  return intakes.run(intakeKey, async () => {
    const made = (await items.readAll()).find(({ links }) => links?.intakeKey === intakeKey);
    if (!made) return create();
    await storeDraft(ctx, made, content, began);
    return { itemId: made.id };
  });
}

const saves = new KeyedQueue();

/** Stores a draft. If the client's name has changed, it becomes the item's title, unless the item also has a plan. */
async function storeDraft(
  ctx: Context,
  { id, kind }: Readonly<CoworkItem>,
  typed: ProposalDraft,
  began: ProposalDraft | undefined,
): Promise<void> {
  const items = await ctx.getCoworkerStore();
  // Save one draft after the other, because merging takes a moment, in which another window may save.
  await saves.run(id, async () => {
    const now = began && (await getProposalDraft(ctx, { itemId: id })).content;
    const content = now ? await mergeEdits(now, typed, began) : typed;
    const client = content.client?.trim();
    await items.update(id, ({ title, output }) => {
      const isNew = client !== undefined && client !== clientOf({ title, output });
      return {
        output: mergeOutput(output, ({ portalUrl, publishedProposal }) => ({
          proposalDraft: content,
          // Older versions didn't record whom a page is for. Assume the client's name from before this save, until
          // `identifyPageClient` has read the page itself.
          publishedProposal:
            publishedProposal ??
            (portalUrl ? { client: clientOf({ title, output }), isAssumed: true } : undefined),
        })),
        ...(isNew && kind !== "marketing-plan" && { title: client || UNTITLED_PROPOSAL }),
      };
    });
  });
}

export async function getProposalDraft(
  ctx: Context,
  { itemId }: { itemId: string },
): Promise<{ content: Proposal | null }> {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  return { content: item?.type === "marketing-plan" ? draftOf(item) : null };
}

/** Lets an agent polish the wording of a draft. The facts stay as the user typed them. */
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
  await (await ctx.getCoworkerStore()).update(itemId, ({ output }) => ({
    output: mergeOutput(output, { proposal, polishedFrom: wordingOf(draft) }),
    // Don't change the status of an item that also has a plan, because it is the plan's status.
    ...(item.kind !== "marketing-plan" && { status: "ready", error: undefined }),
  }));
  return { proposal };
}
