import { useState } from "react";

/**
 * Returns the last figures until new ones are loaded, but never those of another person than `member`. If `member` is
 * null, the figures are always of the same person.
 */
export function useRetainedUsage<Usage extends { tokenHash: string }>(
  loaded: Usage | undefined,
  member: string | null,
): Usage | undefined {
  const [last, keep] = useState(loaded);
  if (loaded && loaded !== last) keep(loaded);
  if (loaded) return loaded;
  return last && (member === null || last.tokenHash === member) ? last : undefined;
}
