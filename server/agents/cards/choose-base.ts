import type { ProjectMeta } from "../../../common/records/project.js";
import type { StoreContext } from "../../store/context.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { checkedOutBranch, isBranchName } from "../git/refs.js";
import { repoShape } from "../git/repo-shape.js";
import { gitRead } from "../git/run-git.js";
import { type CardOrigin, rulesOf } from "./card-origins.js";

const LAST_RESORT = "main";

/**
 * What a card begins from, and lands on, when nobody chose a branch for it: the project's choice, this machine's, the
 * usual one of cards that come this way, the one that the folder is on. The machine's choice was made for all
 * projects, so it counts only where it exists.
 */
export async function chooseBase(
  { config }: Pick<StoreContext, "config">,
  project: Pick<ProjectMeta, "cardDefaults" | "repoPath"> | null,
  origin: CardOrigin,
): Promise<string> {
  const chosen = project?.cardDefaults?.baseRef?.trim();
  if (chosen) return chosen;
  const { base: usual, isUnattended } = rulesOf(origin);
  const machine = config.cardDefaults?.baseRef?.trim();
  const otherwise = machine || usual || LAST_RESORT;
  if (!project?.repoPath) return otherwise;
  const { repoPath } = project;
  try {
    if (machine && (await hasBranch(repoPath, machine, ["heads/", "remotes/", "remotes/*/"]))) return machine;
    // A remote may still have a main that nobody here works on.
    if (usual && (await hasBranch(repoPath, usual, ["heads/"]))) return usual;
    const current = await checkedOutBranch(repoPath);
    if (current) return current;
    // Where git is begun only later, the card goes by the branch that its folder is on by then.
    return (await repoShape(repoPath)).kind === "none" ? "" : otherwise;
  } catch (error) {
    if (error instanceof FolderNotTrustedError && !isUnattended) throw error;
    return otherwise;
  }
}

async function hasBranch(repo: string, name: string, places: readonly string[]): Promise<boolean> {
  if (!isBranchName(name)) return false;
  const patterns = places.map((place) => `refs/${place}${name}`);
  const { stdout } = await gitRead(repo, ["for-each-ref", "--format=%(refname)", ...patterns]);
  // Git also lists what lies below a name: "release/2" for "release".
  return stdout.split("\n").some((ref) => ref.endsWith(`/${name}`));
}
