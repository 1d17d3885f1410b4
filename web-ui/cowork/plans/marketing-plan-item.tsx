import { hasPlan } from "../../../common/cowork/plans/read-plan.js";
import { isObject } from "../../../common/json.js";
import type { ItemViewProps } from "../item-views.js";
import { ProposalIntake } from "../proposals/proposal-intake.js";
import { MarketingPlanResult } from "./marketing-plan-result.js";

/** Opens a marketing plan. If the item is a proposal without a plan, opens the proposal's form instead. */
export function MarketingPlanItem({ item, onClose }: Pick<ItemViewProps, "item" | "onClose">) {
  const isProposal = isObject(item.output) && "proposalDraft" in item.output && !hasPlan(item.output);
  if (isProposal) return <ProposalIntake item={item} onClose={onClose} />;
  return <MarketingPlanResult item={item} onClose={onClose} />;
}
