import { ownValue } from "../../../common/json.js";
import type { RpcOutputs } from "../../kit/rpc.js";

export type ProjectShape = RpcOutputs["project"]["repoShape"];

/** Explains why a project has no branches of its own. Null if it has some, or while that isn't known. */
export function whyNoBranches(
  shape: ProjectShape | undefined,
  branches: readonly unknown[] | undefined,
  purpose: string,
): string | null {
  const [only, ...others] = shape?.repos ?? [];
  if (only === undefined) {
    return shape?.withoutWorktrees && branches?.length === 0 ? `${shape.withoutWorktrees}.` : null;
  }
  return others.length === 0
    ? `This project's folder holds the repository ${only}. Add that one as a project to ${purpose}.`
    : `This project has ${others.length + 1} repositories. Add one of them as a project to ${purpose}.`;
}

/** The base branches that were chosen for this card alone, by repository. */
export type BaseRefs = Readonly<Record<string, string>>;

export interface BranchChoice {
  value: string;
  options: { value: string; label: string }[];
  /** Where the value comes from, such as "project default". */
  note: string;
}

/** Returns the branch from which a card starts in a repository, and the branches to choose from. */
export function branchChoice(shape: ProjectShape, repo: string, baseRefs: BaseRefs = {}): BranchChoice {
  const listing = ownValue(shape.branches, repo);
  const own = ownValue(baseRefs, repo);
  const usual = usualBranch(shape, repo);
  const names = listing?.branches ?? [];
  const offered = [...new Set([...(names.includes(usual) ? [] : [usual]), ...names, ...(own ? [own] : [])])];
  const ofProject = ownValue(shape.defaults, repo) ? "project default" : "this repo's branch";
  return {
    value: own ?? usual,
    options: offered.map((name) => ({
      value: name,
      label: name === listing?.current && !listing.isGuess ? `${name} (current)` : name,
    })),
    note: own ? "this card only" : ofProject,
  };
}

/**
 * Returns the card's base branches after the user has chosen one. Choosing the project's default removes the card's own
 * choice, so that the card follows the project.
 */
export function withBranch(shape: ProjectShape, baseRefs: BaseRefs, repo: string, branch: string): BaseRefs {
  const { [repo]: _before, ...others } = baseRefs;
  return branch === usualBranch(shape, repo) ? others : { ...others, [repo]: branch };
}

function usualBranch(shape: ProjectShape, repo: string): string {
  return ownValue(shape.defaults, repo) || ownValue(shape.branches, repo)?.current || "main";
}
