import { type OrgBrandRow, orgBrandRowSchema } from "../../../common/records/brand.js";
import { type CloudConnection, cloudGet, unreadableAnswer } from "../../store/cloud/cloud-api.js";

/** The organization's brand as it stands in the cloud now; null while none is set. */
export async function readOrgBrand(connection: CloudConnection): Promise<OrgBrandRow | null> {
  const row = orgBrandRowSchema.nullable().safeParse(await cloudGet(connection, "/api/org-brand"));
  if (!row.success) throw unreadableAnswer();
  return row.data;
}
