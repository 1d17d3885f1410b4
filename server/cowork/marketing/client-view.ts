import type { PlanOutput } from "../../../common/cowork/plans/marketing-plan.js";
import { readPlan } from "../../../common/cowork/plans/read-plan.js";
import { TO_CONFIRM } from "../../../common/cowork/plans/to-confirm.js";
import { hasIdentity } from "../../../common/org-brand.js";
import { linkAddress } from "../../../common/web-address.js";
import { currentBrand } from "../../store/brand/current-brand.js";
import { agencyName } from "./plan/portal-record.js";

/** Returns a plan as its client sees it: with the client's name, the sender, and an address for the last button. */
export function planForClient(output: unknown, preparedFor?: string): PlanOutput {
  const plan = readPlan(output);
  const brand = currentBrand();
  const agency = hasIdentity(brand) || brand.legalName ? agencyName(brand) : "";
  const { siteUrl = "" } = brand;
  const url =
    plan.buttonUrl ??
    linkAddress(plan.cta.url) ??
    linkAddress(siteUrl) ??
    linkAddress(siteUrl && `https://${siteUrl}`) ??
    "";
  return {
    ...plan,
    cta: { ...plan.cta, url },
    portal: headOf(plan, preparedFor ?? plan.brand, agency),
  };
}

function headOf({ portal }: PlanOutput, preparedFor: string, agency: string): PlanOutput["portal"] {
  // If the organization entered its name after the plan was written, add the name now.
  if (portal) return { ...portal, agency: portal.agency === TO_CONFIRM && agency ? agency : portal.agency };
  return preparedFor || agency ? { preparedFor, agency } : undefined;
}
