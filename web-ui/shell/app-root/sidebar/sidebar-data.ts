import { useEffect, useMemo } from "react";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { isServerRefusal } from "../../../kit/rpc-links.js";
import { anyCardMatchesMe, ownerNames } from "../../card-owner.js";
import { useDamagedProjects } from "../../damaged-projects.js";
import { useActiveSessions, useWaitingCards } from "../../sessions/active-sessions.js";
import { useMe } from "../../use-me.js";
import type { Level } from "./levels.js";
import type { Group, Project, WorkCounts } from "./records.js";

const LISTS_POLL_MS = 10_000;
/** How often to poll a server that doesn't answer. Short, because the page says so until the next poll. */
const SILENCE_POLL_MS = 1_000;
const WORK_POLL_MS = 30_000;
/** Long, because each poll runs git on the server. */
const RELEASES_POLL_MS = 30 * 60_000;

const LISTS = {
  refetchInterval: ({ state: { error } }: { state: { error: unknown } }) =>
    error && !isServerRefusal(error) ? SILENCE_POLL_MS : LISTS_POLL_MS,
};

export interface ProjectLists {
  /** All groups and projects. Empty until both lists have been read or have failed. */
  all: Level<Group, Project>;
  isLoading: boolean;
  /** Why groups or projects are missing or outdated. Null if none are. */
  failure: string | null;
  tryAgain: () => void;
}

export function useProjectLists(): ProjectLists {
  const projects = rpc.project.list.useQuery(undefined, LISTS);
  const groups = rpc.project.listFolders.useQuery(undefined, LISTS);
  const damaged = useDamagedProjects();
  const projectsFailure = useReadFailure(projects);
  const groupsFailure = useReadFailure(groups);
  // Wait for both lists, otherwise all projects would briefly appear outside of their groups.
  const isLoading = (!projects.data && !projectsFailure) || (!groups.data && !groupsFailure);
  const all = useMemo(
    () => ({
      groups: (!isLoading && groups.data) || [],
      projects: (!isLoading && projects.data) || [],
    }),
    [isLoading, groups.data, projects.data],
  );
  const { refetch: readProjects } = projects;
  const { refetch: readGroups } = groups;
  return {
    all,
    isLoading,
    failure: projectsFailure ?? groupsFailure ?? damaged.text,
    tryAgain: () => void Promise.all([readProjects(), readGroups(), damaged.readAgain()]),
  };
}

/** What a project's row shows besides its name. */
export interface ProjectNotes {
  /** Whether the agent of one of its cards waits for the user. */
  needsInput: boolean;
  inProgress: number;
  review: number;
  /** The people who work on cards that are in progress or in review. */
  people: string[];
  isMine: boolean;
  release: string | null;
}

const NO_WORK: WorkCounts[string] = { inProgress: 0, review: 0, total: 0, activeOwners: [] };

export function useProjectNotes(): (project: Project) => ProjectNotes {
  const work = rpc.project.stats.useQuery(undefined, { refetchInterval: WORK_POLL_MS }).data;
  const releases = rpc.project.releaseVersions.useQuery(undefined, {
    refetchInterval: RELEASES_POLL_MS,
    staleTime: RELEASES_POLL_MS,
  }).data;
  const { me } = useMe();
  const waiting = useWaitingCards();
  const cache = rpc.useUtils();
  const { sessions } = useActiveSessions();
  const columns = sessions.map(({ taskId, columnId }) => `${taskId} ${columnId}`).join();
  // Read these counts again, otherwise they would disagree with "Active Sessions", which is read more often.
  // biome-ignore lint/correctness/useExhaustiveDependencies: reads the counts again when a card changes its column.
  useEffect(() => void cache.project.stats.invalidate(), [columns]);
  return ({ id }) => {
    const { inProgress, review, activeOwners } = work?.[id] ?? NO_WORK;
    return {
      needsInput: waiting.some(({ projectId }) => projectId === id),
      inProgress,
      review,
      people: ownerNames(activeOwners),
      isMine: anyCardMatchesMe(activeOwners, me),
      release: releases?.[id] ?? null,
    };
  };
}
