export interface Feature {
  id: string;
  enabled?: boolean;
}

/**
 * Whether a feature is on. A feature that the team cloud doesn't list is on, so all features are on while the cloud
 * can't be reached.
 */
export function isFeatureEnabled(features: readonly Feature[] | null | undefined, id: string): boolean {
  const feature = features?.find((other) => other.id === id);
  return feature ? feature.enabled === true : true;
}
