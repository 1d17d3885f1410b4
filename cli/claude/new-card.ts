import { type CompleteCardDefaults, planModePrefix } from "../../common/card-defaults.js";
import { type Effort, effortSchema } from "../../common/records/board.js";

interface NewCard {
  slug: string;
  name: string;
  prompt?: string;
  /** Given where the project's folder holds several repositories. */
  repos?: string[];
  defaults: CompleteCardDefaults;
  /** What the repository has checked out. */
  branch: string;
}

/** One repository is worked in as it stands, under the person's eyes; several get worktrees. */
export function buildNewCardInput({ slug, name, prompt, repos, defaults, branch }: NewCard) {
  const { planMode, baseRef, autoReview, autoCommit, skipPermissions, effort, model } = defaults;
  const place = repos
    ? { isolation: "worktree" as const, repos, baseRef: baseRef || "main" }
    : { isolation: "direct" as const, baseRef: baseRef || branch };
  return {
    slug,
    title: name,
    prompt: `${planMode ? planModePrefix : ""}${prompt ?? name}`,
    columnId: "backlog",
    // Whatever new cards usually run on.
    agent: "claude",
    ...place,
    autoReview,
    autoCommit,
    dangerouslySkipPermissions: skipPermissions,
    ...(isEffort(effort) && { effort }),
    ...(model && { model }),
  };
}

function isEffort(effort: string): effort is Effort {
  return effortSchema.safeParse(effort).success;
}
