import type { PlanPortal } from "../../../../common/cowork/plans/marketing-plan.js";
import { hexColor } from "../../../../common/cowork/plans/read-plan.js";
import type { MarketingIntake } from "../../../../common/cowork/plans/schemas.js";
import { TO_CONFIRM } from "../../../../common/cowork/plans/to-confirm.js";
import { hasIdentity, type OrgBrand } from "../../../../common/org-brand.js";
import { currentBrand } from "../../../store/brand/current-brand.js";

/** Returns the name with which the agency signs documents for clients. A placeholder if the name isn't known. */
export function agencyName(brand: Readonly<OrgBrand> = currentBrand()): string {
  return brand.legalName?.trim() || (hasIdentity(brand) ? brand.companyName : TO_CONFIRM);
}

/**
 * Returns the facts for the top of the client's page, such as who sent it. Null if the intake contains none of them.
 */
export function portalRecord(intake: MarketingIntake): PlanPortal | null {
  const { preparedByName, preparedByTitle, clientLegalName, clientContact, clientLogoUrl, clientAccent } =
    intake;
  const { packages = [] } = intake;
  const facts = [preparedByName, clientLegalName, clientContact, clientLogoUrl, clientAccent];
  if (!facts.some(Boolean) && packages.length === 0) return null;
  const trimmed = (text: string | undefined) => text?.trim() || undefined;
  return {
    preparedFor: trimmed(clientLegalName) ?? intake.businessName,
    preparedByName: trimmed(preparedByName),
    preparedByTitle: trimmed(preparedByTitle),
    agency: agencyName(),
    contact: trimmed(clientContact),
    clientLogoUrl: trimmed(clientLogoUrl),
    accent: hexColor(clientAccent?.trim()),
    ...(packages.length > 0 && { packages }),
  };
}
