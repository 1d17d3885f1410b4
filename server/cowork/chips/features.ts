/** A part of the app that an organization can switch off for its members. */
export interface Feature {
  id: string;
  groupId: string;
  enabled: boolean;
  label: string;
  description?: string;
}

/** An empty list leaves everything switched on. */
export async function listFeatures(): Promise<{ features: Feature[] }> {
  return { features: [] };
}
