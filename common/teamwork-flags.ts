import type { ProjectMeta } from "./records/project.js";

export interface TeamworkFlags {
  enabled: boolean;
  assignees: boolean;
  timeLogging: boolean;
  stageSync: boolean;
  autoCreateTasks: boolean;
}

type Switches = Pick<
  ProjectMeta,
  | "teamworkEnabled"
  | "teamworkProjectId"
  | "teamworkAssigneesEnabled"
  | "teamworkTimeLoggingEnabled"
  | "teamworkStageSyncEnabled"
  | "teamworkAutoCreateTasksEnabled"
>;

/** The Teamwork features that a project uses: all of them once it is linked, except those that were switched off. */
export function teamworkFlags(project: Switches): TeamworkFlags {
  const enabled = project.teamworkEnabled ?? Boolean(project.teamworkProjectId);
  return {
    enabled,
    assignees: enabled && project.teamworkAssigneesEnabled !== false,
    timeLogging: enabled && project.teamworkTimeLoggingEnabled !== false,
    stageSync: enabled && project.teamworkStageSyncEnabled !== false,
    autoCreateTasks: enabled && project.teamworkAutoCreateTasksEnabled !== false,
  };
}
