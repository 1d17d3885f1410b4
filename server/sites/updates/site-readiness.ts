import { counted } from "../../../common/counted.js";
import { gitRead } from "../../agents/git/run-git.js";

/**
 * Checks whether a site's source is completely pushed to its own repository. Returns what the user has to do first;
 * null if everything is pushed.
 */
export async function siteRepoReadiness(folder: string): Promise<string | null> {
  const inside = await gitRead(folder, ["rev-parse", "--git-dir"]);
  // Throw if git is missing, because we then don't know whether the source has been pushed.
  if (inside.code === -1) throw new Error(inside.stderr);
  if (inside.code !== 0)
    return `${folder} is not a git repository, so there is nowhere for this site's source to have reached.`;
  // Count a new page even if the user's settings make git hide untracked files.
  const statusArgs = ["status", "--porcelain", "--untracked-files=normal"];
  const { stdout: status } = await gitRead(folder, statusArgs, { check: true });
  const changes = status.split("\n").filter(Boolean).length;
  if (changes > 0)
    return `This site has ${counted(changes, "uncommitted change")}. Commit and push them, then publish.`;
  const unpushed = await gitRead(folder, ["rev-list", "--count", "@{u}..HEAD"]);
  if (unpushed.code !== 0)
    return "This site's branch is not tracking a remote, so its source has never reached GitHub. Push it, then publish.";
  const commits = Number(unpushed.stdout.trim());
  if (commits === 0) return null;
  return `This site has ${counted(commits, "commit")} that are not pushed. Push them, then publish.`;
}
