import { type OrgBrandRow, orgBrandRowSchema } from "../../../common/records/brand.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import type { CloudAccess } from "../../store/context.js";

/** Returns the organization's current brand from the cloud. Null if none is set. */
export function readOrgBrand(cloud: CloudAccess): Promise<OrgBrandRow | null> {
  return askCloud(cloud, "/api/org-brand", orgBrandRowSchema.nullable());
}
