import { z } from "zod";
import type { AppConfig } from "../../../common/records/config.js";
import { getOrgCapabilityClient } from "./registry/clients.js";

const featureSchema = z.object({
  id: z.string(),
  groupId: z
    .string()
    .nullish()
    .transform((group) => group ?? ""),
  /** Whether this user has the feature, given the settings of both the organization and the user. */
  enabled: z.boolean(),
  orgEnabled: z.boolean().nullish(),
  userEnabled: z.boolean().nullish(),
  label: z.string(),
  description: z.string().nullish(),
});

/** A part of the app that an organization can switch off for its members. */
export type Feature = z.infer<typeof featureSchema>;

/**
 * Returns the features from the registry. Empty if there is no registry. A feature that isn't listed is switched on.
 */
export async function listFeatures(config: AppConfig): Promise<{ features: Feature[] }> {
  const listed = (await getOrgCapabilityClient(config)?.features()) ?? [];
  const features = listed.flatMap((entry) => {
    const feature = featureSchema.safeParse(entry);
    return feature.success ? [feature.data] : [];
  });
  return { features };
}
