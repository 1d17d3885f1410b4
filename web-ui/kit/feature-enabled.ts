export interface Feature {
  id: string;
  enabled?: boolean;
}

/**
 * Whether a feature is on. Features that the team cloud doesn't list are on, and so are all of them while the cloud
 * can't be asked.
 */
export function isFeatureEnabled(features: readonly Feature[] | null | undefined, id: string): boolean {
  const feature = features?.find((other) => other.id === id);
  return feature ? feature.enabled === true : true;
}
