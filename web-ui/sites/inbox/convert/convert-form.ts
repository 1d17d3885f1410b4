import {
  type CompleteCardDefaults,
  effortChoices,
  mergeCardDefaults,
} from "../../../../common/card-defaults.js";
import type { InboxThread, TaskInference } from "../../../../common/mail/inbox.js";
import type { RpcInputs } from "../../../kit/rpc.js";

/** What happens once the card is created. */
export type NextStep = "start" | "reply-then-start" | "create";

/** What the user chooses and types for the card. */
export interface ConvertForm {
  /** The project's id. */
  project: string | null;
  /** The project that the user is creating. Null if they pick an existing one. */
  newProject: { name: string; folder: string } | null;
  /** The design's path in the shared repository. */
  design: string | null;
  repos: readonly string[];
  type: TaskInference["type"];
  task: string;
  /** Only the settings that differ from the project's defaults. */
  settings: Partial<CompleteCardDefaults>;
  /** The branch that the card's work starts from. Null for the project's own base branch. */
  branch: string | null;
  next: NextStep | null;
}

/** The task that an agent has found in the thread. */
export interface ReadTask extends Pick<ConvertForm, "type" | "task"> {
  isReading: boolean;
  /** How many messages the agent has read. */
  messageCount: number;
  error: string | null;
}

export const UNREAD_TASK: ReadTask = {
  type: "task",
  task: "",
  isReading: false,
  messageCount: 0,
  error: null,
};

/**
 * Fills the form with what is already known: the thread's project, and the task that an agent has found in the mails.
 */
export function initialForm(
  { project }: Pick<InboxThread, "project">,
  { type, task }: Pick<ReadTask, "type" | "task">,
): ConvertForm {
  return { project: project?.id ?? null, newProject: null, ...OF_PROJECT, type, task, next: null };
}

/** The fields that depend on the project. They are reset when the user chooses another project. */
const OF_PROJECT = { design: null, repos: [], settings: {}, branch: null } as const;

export function withProject(project: string | null): Partial<ConvertForm> {
  return { project, newProject: null, ...OF_PROJECT };
}

type Stored = Parameters<typeof mergeCardDefaults>[0];

/** Returns the new card's settings, as the form shows and sends them. */
export function settingsOf(form: ConvertForm, project: Stored, machine: Stored): CompleteCardDefaults {
  return {
    ...mergeCardDefaults(project, machine),
    // The agent must ask before it acts, because the task is an outsider's text. The user can turn that off for this
    // card.
    skipPermissions: false,
    ...form.settings,
  };
}

export function conversionOf(
  thread: InboxThread,
  form: ConvertForm,
  settings: CompleteCardDefaults,
  baseRef: string,
): RpcInputs["inbox"]["convertToTask"] {
  const { threadId, messageId, from, subject, snippet, receivedAt } = thread;
  const { model, effort, isolation, autoReview, autoCommit, skerrow, skipPermissions } = settings;
  const task = form.task.trim();
  return {
    threadId,
    ...(messageId && { messageId }),
    projectSlug: form.project ?? "",
    from,
    subject,
    snippet,
    ...(receivedAt && { receivedAt }),
    ...(form.design && { dnaRepoPath: form.design }),
    ...(baseRef && { baseRef }),
    ...(task && { actionType: form.type, actionDescription: task }),
    ...(form.repos.length > 0 && { repos: [...form.repos] }),
    ...(model && { model }),
    effort: effortChoices.find(({ value }) => value === effort)?.value ?? "high",
    isolation: isolation === "direct" ? "direct" : "worktree",
    autoReview,
    autoCommit,
    skerrow,
    dangerouslySkipPermissions: skipPermissions,
  };
}
