import type { Effort, Isolation } from "../../../common/records/board.js";
import type { BuildTasksInput } from "../build-tasks.js";

/** What every task gets that is found in the text. */
export interface TaskDefaults {
  isolation: Isolation;
  /** Empty: what the project's cards usually begin from. */
  baseRef: string;
  repos: readonly string[];
  effort: Effort;
  autoReview: boolean;
  autoCommit: boolean;
  skipPermissions: boolean;
  /** Null: what tasks usually get. */
  skills: readonly string[] | null;
  preCommands: readonly string[];
  mcps: readonly string[];
  numberPrefix: boolean;
  timestampSuffix: boolean;
}

export interface BuildTasksForm {
  transcript: string;
  context: string;
  defaults: TaskDefaults;
  /** What an earlier run has found in this text, and made no cards of. The text is not read again for them. */
  tasks?: BuildTasksInput["tasks"];
  /** The text was sent, and nobody knows what became of it. */
  isEndUnknown?: boolean;
}

export const END_UNKNOWN = "How this ended isn't known. Look at the board before you start it again.";

/** The program's own, whatever new cards get elsewhere; or those of a run that failed. */
export function newBuildTasksForm(failed?: BuildTasksInput): BuildTasksForm {
  const before = failed?.defaults;
  return {
    transcript: failed?.transcript ?? "",
    context: failed?.context ?? "",
    tasks: failed?.tasks,
    defaults: {
      isolation: before?.isolation ?? "worktree",
      baseRef: before?.baseRef ?? "",
      repos: before?.repos ?? [],
      effort: before?.effort ?? "high",
      autoReview: before?.autoReview ?? true,
      autoCommit: before?.autoCommit ?? true,
      skipPermissions: before?.dangerouslySkipPermissions ?? true,
      skills: before ? (before.skills ?? []) : null,
      preCommands: before?.preCommands ?? [],
      mcps: before?.mcps ?? [],
      numberPrefix: before?.numberPrefix ?? true,
      timestampSuffix: before?.timestampSuffix ?? true,
    },
  };
}

/** As it is sent. What is empty stays out. */
export function buildTasksInput({ transcript, context, defaults, tasks }: BuildTasksForm): BuildTasksInput {
  const { baseRef, repos, skipPermissions, skills, preCommands, mcps, ...rest } = defaults;
  return {
    transcript: transcript.trim(),
    ...(context.trim() && { context: context.trim() }),
    ...(tasks && { tasks }),
    defaults: {
      ...rest,
      dangerouslySkipPermissions: skipPermissions,
      ...(baseRef && { baseRef }),
      ...(repos.length > 0 && { repos: [...repos] }),
      ...(skills?.length && { skills: [...skills] }),
      ...(preCommands.length > 0 && { preCommands: [...preCommands] }),
      ...(mcps.length > 0 && { mcps: [...mcps] }),
    },
  };
}

/** "high · main · YOLO · 5 skills" */
export function summarizeDefaults(defaults: TaskDefaults): string {
  const { effort, baseRef, skipPermissions, skills, preCommands, mcps } = defaults;
  const counts: [number, string][] = [
    [skills?.length ?? 0, "skills"],
    [preCommands.length, "pre-cmds"],
    [mcps.length, "mcps"],
  ];
  return [
    effort,
    ...(baseRef ? [baseRef] : []),
    ...(skipPermissions ? ["YOLO"] : []),
    ...counts.filter(([count]) => count > 0).map(([count, what]) => `${count} ${what}`),
  ].join(" · ");
}
