import { skipToken, useQuery } from "@tanstack/react-query";
import type { Release } from "../../../common/release-notes.js";

/** Returns the release notes that came with this build. Undefined until they are loaded. Empty if there are none. */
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
    // Throws if the file is missing, because the server then returns the page's HTML.
    const { releases }: { releases?: unknown } = response.ok ? await response.json() : {};
    return Array.isArray(releases) ? releases : [];
  } catch {
    return [];
  }
}
