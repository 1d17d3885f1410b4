import { annotateBranchVersions, type VersionedBranch } from "../../../agents/git/branch-versions.js";
import { SHORT_NAME } from "../../../agents/git/refs.js";
import { gitRead } from "../../../agents/git/run-git.js";
import { requireProject } from "../../../store/projects/require-project.js";
import type { ServerContext } from "../../context.js";
import { readGit } from "./read-git.js";

export interface Branch extends VersionedBranch {
  isRemote: boolean;
}

export interface BranchList {
  /** The branch that new work starts from: the checked-out one, or "main" if there is none. */
  current: string;
  /** Null if no branch is checked out. */
  checkedOut: string | null;
  branches: Branch[];
}

const NONE: BranchList = { current: "main", checkedOut: null, branches: [] };

export async function listProjectBranches(
  ctx: Pick<ServerContext, "registry">,
  { slug }: { slug: string },
): Promise<BranchList> {
  const { repoPath } = await requireProject(ctx, slug);
  return readGit(repoPath, NONE, async () => {
    const format = `${SHORT_NAME}%00%(HEAD)%00%(symref)%00%(refname)`;
    const args = ["for-each-ref", `--format=${format}`, "refs/heads", "refs/remotes"];
    const { stdout } = await gitRead(repoPath, args, { check: true });
    const rows = stdout.split("\n").map((line) => line.split("\0"));
    // Leave out a remote's HEAD, because it only points at one of the remote's branches.
    const refs = rows.filter(([name, , target]) => name && !target);
    const branches = refs.map(
      ([name = "", , , ref = ""]): Branch => ({ name, isRemote: ref.startsWith("refs/remotes/") }),
    );
    await annotateBranchVersions(repoPath, branches);
    const checkedOut = refs.find(([, mark]) => mark === "*")?.[0] ?? null;
    return { current: checkedOut ?? NONE.current, checkedOut, branches };
  });
}
