import { skipToken } from "@tanstack/react-query";
import { useEffect, useEffectEvent } from "react";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { joinAssigneeNames } from "./assignee-names.js";

const FRESH_MS = 300_000;
const ASSIGNEES_FRESH_MS = 60_000;

/**
 * Returns the members of the project's Teamwork project. Without Teamwork there are none, but the user can still type
 * names.
 */
export function useTeamPeople(slug: string) {
  const projectId = rpc.project.get.useQuery({ slug }).data?.teamworkProjectId;
  const options = { staleTime: FRESH_MS, retry: false };
  const people = rpc.teamwork.listProjectUsers.useQuery(projectId ? { projectId } : skipToken, options);
  const me = rpc.teamwork.getMe.useQuery(undefined, options).data;
  return {
    isLinked: !!projectId,
    isLoading: people.isLoading,
    failure: useReadFailure(people),
    people: people.data ?? [],
    ownName: me?.name ?? "",
  };
}

/**
 * Copies the assignees of a card's Teamwork task if the card has none. Does so only once for each change in the task.
 */
export function useAssigneesOfTask(
  taskId: number | undefined,
  value: string,
  onSave: (value: string) => void,
): void {
  const { data } = rpc.teamwork.getTaskAssignees.useQuery(taskId ? { taskId } : skipToken, {
    staleTime: ASSIGNEES_FRESH_MS,
    refetchOnWindowFocus: true,
    retry: false,
  });
  const names = joinAssigneeNames((data ?? []).map(({ name }) => name));
  const takeOver = useEffectEvent((found: string) => {
    if (found && !value.trim()) onSave(found);
  });
  // Runs only when the task's assignees change. Otherwise names that the user has just removed would come back.
  useEffect(() => {
    if (taskId) takeOver(names);
  }, [taskId, names]);
}
