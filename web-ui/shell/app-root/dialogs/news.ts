import { type Release, releasesSince } from "../../../../common/release-notes.js";

export const LAST_SEEN_KEY = "vintrel:lastSeenVersion";

/**
 * Returns the releases with notes since the version whose notes the user last saw. Empty on the first run on a machine.
 */
export function unseenReleases(
  releases: readonly Release[],
  lastSeen: string | null,
  running: string,
): Release[] {
  return releasesSince(releases, lastSeen, running).filter(({ entries }) => entries.length > 0);
}
