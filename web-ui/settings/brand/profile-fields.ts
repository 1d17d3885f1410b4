import { partsOf } from "../../../common/parts-of.js";
import type { ClientBrand } from "../../../common/records/brand.js";
import type { RpcInputs } from "../../kit/rpc.js";

/** A client's brand as it stands in the form's fields. */
export interface ProfileFields {
  name: string;
  description: string;
  vision: string;
  /** One address a line. */
  competitors: string;
  future: string;
  tone: string;
  targetAudience: string;
}

/** Empty for a client that nobody has described yet. */
export function fieldsOf(profile: ClientBrand | null): ProfileFields {
  return {
    name: profile?.name ?? "",
    description: profile?.description ?? "",
    vision: profile?.vision ?? "",
    competitors: profile?.competitors.join("\n") ?? "",
    future: profile?.future ?? "",
    tone: profile?.tone ?? "",
    targetAudience: profile?.target_audience ?? "",
  };
}

/** Some fields as the profile holds them. */
export function profileOf({
  competitors,
  ...texts
}: Partial<ProfileFields>): Partial<RpcInputs["brand"]["upsert"]> {
  const trimmed = Object.entries(texts).map(([key, text]) => [key, text.trim()]);
  return {
    ...Object.fromEntries(trimmed),
    ...(competitors !== undefined && { competitors: partsOf(competitors, "\n") }),
  };
}
