import { type CompleteCardDefaults, planModePrefix } from "../../common/card-defaults.js";
import { type Effort, effortSchema } from "../../common/records/board.js";

interface NewCard {
  slug: string;
  name: string;
  prompt?: string;
  /** The repositories to work in, if the project's folder contains several. */
  repos?: string[];
  defaults: CompleteCardDefaults;
  /** The branch that is checked out in the repository. */
  branch: string;
}

/**
 * Builds the input for a new card. The agent works directly in a single repository, because the user is watching. For
 * several repositories, it gets worktrees.
 */
export function buildNewCardInput({ slug, name, prompt, repos, defaults, branch }: NewCard) {
  const { planMode, baseRef, autoReview, autoCommit, skipPermissions, effort, model } = defaults;
  const workspace = repos
    ? { isolation: "worktree" as const, repos, baseRef: baseRef || "main" }
    : { isolation: "direct" as const, baseRef: baseRef || branch };
  return {
    slug,
    title: name,
    prompt: `${planMode ? planModePrefix : ""}${prompt ?? name}`,
    columnId: "backlog",
    // Always use Claude, even if the settings choose another agent for new cards.
    agent: "claude",
    ...workspace,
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
