import { skipToken } from "@tanstack/react-query";
import { useEffect, useEffectEvent } from "react";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { joinAssigneeNames } from "./assignee-names.js";

const FRESH_MS = 300_000;
const ASSIGNEES_FRESH_MS = 60_000;

/** Whom the project's Teamwork knows. Without Teamwork nobody, and names can still be typed. */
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

/** A card without assignees takes over those of its Teamwork task, once for each answer that names others. */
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
  // Only what the task says is a reason: names that the user has just removed must not come back.
  useEffect(() => {
    if (taskId) takeOver(names);
  }, [taskId, names]);
}
