import { skipToken, useQuery } from "@tanstack/react-query";
import type { Release } from "../../../common/release-notes.js";

/** The release notes that came with this build, read once; undefined until then. Empty when there are none. */
export function useChangelogReleases(enabled = true): readonly Release[] | undefined {
  return useQuery({
    queryKey: ["changelog.json"],
    queryFn: enabled ? readChangelog : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
  }).data;
}

async function readChangelog(): Promise<readonly Release[]> {
  try {
    const response = await fetch("/changelog.json");
    // For a missing file the server answers with the page itself, which is no JSON.
    const { releases }: { releases?: unknown } = response.ok ? await response.json() : {};
    return Array.isArray(releases) ? releases : [];
  } catch {
    return [];
  }
}
