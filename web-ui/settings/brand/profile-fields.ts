import { partsOf } from "../../../common/parts-of.js";
import type { ClientBrand } from "../../../common/records/brand.js";
import type { RpcInputs } from "../../kit/rpc.js";

/** A client's brand in the format of the form's fields. */
export interface ProfileFields {
  name: string;
  description: string;
  vision: string;
  /** One address per line. */
  competitors: string;
  future: string;
  tone: string;
  targetAudience: string;
}

/** Returns the texts for the form's fields. All are empty for a client without a profile. */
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

/** Converts fields of the form into the format of the profile. */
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
