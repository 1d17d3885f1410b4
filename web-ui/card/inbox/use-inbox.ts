import { useMemo } from "react";
import { useReadFailure } from "../../kit/read-failure.js";
import { largeAnswer, rpc } from "../../kit/rpc.js";
import { useWhoami } from "../../shell/cloud-user.js";
import { pageCache } from "../../shell/page-cache.js";
import { mergeInbox } from "./inbox-cards.js";

const LOCAL_POLL_MS = 5_000;
const CLOUD_POLL_MS = 10_000;
const CLOUD_FRESH_MS = 30_000;

export function useInbox() {
  const local = rpc.project.globalInbox.useQuery(undefined, {
    refetchInterval: LOCAL_POLL_MS,
    trpc: largeAnswer,
  });
  const cloud = rpc.project.cloudGlobalInbox.useQuery(undefined, {
    refetchInterval: CLOUD_POLL_MS,
    staleTime: CLOUD_FRESH_MS,
    trpc: largeAnswer,
  });
  const projects = rpc.project.list.useQuery().data;
  const localFailure = useReadFailure(local);
  const cloudFailure = useReadFailure(cloud);
  const cards = useMemo(
    () => mergeInbox(local.data ?? [], cloud.data?.cards ?? []),
    [local.data, cloud.data],
  );
  return {
    cards,
    cloudProjects: cloud.data?.projects ?? [],
    isAdmin: useWhoami().data?.isAdmin === true,
    isLoading: local.isPending || cloud.isPending,
    /** Whether there are no projects, neither on this machine nor in the team cloud. */
    hasNoProject: projects?.length === 0 && !cloud.data?.projects.length,
    /** The project on this machine, if there is exactly one. */
    onlyProject: projects?.length === 1 ? projects[0] : undefined,
    /** The reason why the inbox can't be read. An error of the team cloud only counts if there are no cards to show. */
    failure: localFailure ?? (cards.length === 0 ? cloudFailure : null),
    cloudFailure,
    tryAgain: () => Promise.all([local.refetch(), cloud.refetch()]),
  };
}

/** Reloads the inbox. Call this after a project was added or removed. */
export function refreshInbox(): void {
  void pageCache.project.list.invalidate();
  void pageCache.project.globalInbox.invalidate();
  void pageCache.project.cloudGlobalInbox.invalidate();
}
