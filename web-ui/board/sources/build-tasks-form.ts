import type { Effort, Isolation } from "../../../common/records/board.js";
import type { BuildTasksInput } from "../build-tasks.js";

/** The settings for all tasks that are found in the text. */
export interface TaskDefaults {
  isolation: Isolation;
  /** Empty for the project's default base. */
  baseRef: string;
  repos: readonly string[];
  effort: Effort;
  autoReview: boolean;
  autoCommit: boolean;
  skipPermissions: boolean;
  /** Null for the default skills. */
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
  /**
   * The tasks that an earlier run found in this text but created no cards for. They are used as they are, without
   * reading the text again.
   */
  tasks?: BuildTasksInput["tasks"];
  /** Whether the text was sent, but the result is unknown. */
  isEndUnknown?: boolean;
}

export const END_UNKNOWN = "The result is unknown. Check the board before you start it again.";

/**
 * Returns a form with the content of a failed run, or an empty one. The empty form has the program's own defaults, not
 * those of new cards.
 */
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

/** Returns the input for the server, without empty fields. */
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

/** Returns a summary such as "high · main · YOLO · 5 skills". */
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
