/**
 * Plain data shapes for Teamwork's people, projects, lists, tasks and stages, without any
 * behaviour.
 */
export interface TeamworkMember {
  id: number;
  name: string;
  email: string | null;
}

export type TeamworkAssignee = Pick<TeamworkMember, "id" | "name">;

/** A task in the results of a search. */
export interface TeamworkTicket {
  id: number;
  title: string;
  project: string;
}

export interface TeamworkTicketDetail {
  id: number;
  title: string;
  /** Plain text. */
  description: string;
}

export interface TeamworkProject {
  id: number;
  name: string;
  company: string | null;
}

export interface TeamworkTasklist {
  id: number;
  name: string;
}

export interface TeamworkTask {
  id: number;
  title: string;
}

/**
 * Carries the workflow's id beside the stage's, because the request that moves a task to a stage
 * names both in its path.
 */
export interface TeamworkStage {
  workflowId: number;
  stageId: number;
  name: string;
  color: string | null;
}
