import { useState } from "react";

/**
 * The last figures, until others have come: but never another person's under a newly chosen name. Without a member the
 * figures are always of the same person.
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
