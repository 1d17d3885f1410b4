import {
  type CompleteCardDefaults,
  effortChoices,
  mergeCardDefaults,
} from "../../../../common/card-defaults.js";
import type { InboxThread, TaskInference } from "../../../../common/mail/inbox.js";
import type { RpcInputs } from "../../../kit/rpc.js";

/** What happens when the card is there. */
export type NextStep = "start" | "reply-then-start" | "create";

/** What somebody chooses and types for the card of a thread. */
export interface ConvertForm {
  /** A project's id. */
  project: string | null;
  /** The project that is being made; null while one is picked. */
  newProject: { name: string; folder: string } | null;
  /** Its path in the shared repository. */
  design: string | null;
  repos: readonly string[];
  type: TaskInference["type"];
  task: string;
  /** What differs from the project's defaults. */
  settings: Partial<CompleteCardDefaults>;
  /** Null: the project's own. */
  branch: string | null;
  next: NextStep | null;
}

/** What an agent has read out of the thread. */
export interface ReadTask extends Pick<ConvertForm, "type" | "task"> {
  isReading: boolean;
  /** As many messages it was read from. */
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

/** What holds now, before anybody has typed. */
export function begunForm(
  { project }: Pick<InboxThread, "project">,
  { type, task }: Pick<ReadTask, "type" | "task">,
): ConvertForm {
  return { project: project?.id ?? null, newProject: null, ...OF_PROJECT, type, task, next: null };
}

/** What belongs to the chosen project, and goes with it. */
const OF_PROJECT = { design: null, repos: [], settings: {}, branch: null } as const;

export function withProject(project: string | null): Partial<ConvertForm> {
  return { project, newProject: null, ...OF_PROJECT };
}

type Stored = Parameters<typeof mergeCardDefaults>[0];

/** The settings as they show and are sent. */
export function settingsOf(form: ConvertForm, project: Stored, machine: Stored): CompleteCardDefaults {
  return {
    ...mergeCardDefaults(project, machine),
    // The task is a stranger's text: its agent asks first, unless somebody decides otherwise for this card.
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
