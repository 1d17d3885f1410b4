export interface Feature {
  id: string;
  enabled?: boolean;
}

/** What the team cloud doesn't know, or can't be asked about, is on. */
export function isFeatureEnabled(features: readonly Feature[] | null | undefined, id: string): boolean {
  const feature = features?.find((other) => other.id === id);
  return feature ? feature.enabled === true : true;
}
