import { cloudRead, rpc } from "../kit/rpc.js";

const FRESH_MS = 60_000;

/** Returns who the user is according to the team cloud. All callers share one response. */
export function useWhoami() {
  return rpc.project.cloudWhoami.useQuery(undefined, { ...cloudRead, staleTime: FRESH_MS });
}

/** Returns the user's name in the team cloud. Empty if it isn't known. */
export function useMyCloudName(): string {
  return useWhoami().data?.name.trim() ?? "";
}

/** Returns the user's id at the identity service. Null if it isn't known. */
export function useMyIdentitySub(): string | null {
  return useWhoami().data?.quellanSub ?? null;
}

export function useCloudWhoamiLoading(): boolean {
  return useWhoami().isLoading;
}
