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

/**
 * What is saved, which takes the place of the whole profile. Somebody else may have changed it since it was loaded: of
 * the fields that the user didn't touch, what is stored now goes along.
 */
export function profileToSave(
  clientSlug: string,
  { loaded, typed, stored }: { loaded: ProfileFields; typed: ProfileFields; stored: ProfileFields },
): RpcInputs["brand"]["upsert"] {
  const textOf = (key: keyof ProfileFields) => (typed[key] === loaded[key] ? stored : typed)[key].trim();
  return {
    clientSlug,
    name: textOf("name"),
    description: textOf("description"),
    vision: textOf("vision"),
    competitors: partsOf(textOf("competitors"), "\n"),
    future: textOf("future"),
    tone: textOf("tone"),
    targetAudience: textOf("targetAudience"),
  };
}
