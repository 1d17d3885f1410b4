import { cloudRead, rpc } from "../kit/rpc.js";

const FRESH_MS = 60_000;

/** Who the team cloud says that the user is. One answer for the whole page. */
export function useWhoami() {
  return rpc.project.cloudWhoami.useQuery(undefined, { ...cloudRead, staleTime: FRESH_MS });
}

/** Empty while it is not known. */
export function useMyCloudName(): string {
  return useWhoami().data?.name.trim() ?? "";
}

/** The user's subject at the identity service. */
export function useMyIdentitySub(): string | null {
  return useWhoami().data?.quellanSub ?? null;
}

export function useCloudWhoamiLoading(): boolean {
  return useWhoami().isLoading;
}
