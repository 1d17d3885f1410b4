import { SEED_PAGE } from "../../../common/designs/seed-page.js";
import { checkoutOfBranch, DESIGN_BASE_BRANCH } from "../../agents/git/refs.js";
import { gitApp } from "../../agents/git/run-git.js";
import { pinBranch, seedRepository } from "../../agents/git/seed-repository.js";
import { log, logWarning } from "../../lib/log.js";
import { withNamedLock } from "../../store/named-lock.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";

const SEED = { files: { "output/index.html": SEED_PAGE }, message: "seed design-dna repo" };
const SHOWN_HASH = 8;

/** Returns the repository in which this machine's designs are made. Creates it if it is missing. */
export function prepareDesignDnaRepo(): Promise<string> {
  return withNamedLock("design-dna-repo", async () => {
    const folder = getDesignDnaRepoDir();
    const first = await seedRepository(folder, SEED);
    try {
      await resetBase(folder, (await findSeed(folder)) ?? first);
    } catch (error) {
      if (error instanceof FolderNotTrustedError) throw error;
      // Continue, because the card can also start from the branch as it is.
    }
    return folder;
  });
}

/**
 * Resets the branch on which new designs start, because an agent with all permissions may have moved it. New designs
 * must contain nothing but the seed page. If the branch is checked out, only logs a warning.
 */
async function resetBase(folder: string, seed: string): Promise<void> {
  const ref = `refs/heads/${DESIGN_BASE_BRANCH}`;
  const { code, stdout } = await gitApp(folder, ["rev-parse", "--verify", "--quiet", ref]);
  const current = code === 0 ? stdout.trim() : null;
  if (current === seed) return;
  const shown = current?.slice(0, SHOWN_HASH);
  if (current && (await checkoutOfBranch(folder, DESIGN_BASE_BRANCH))) {
    logWarning("dna", `${DESIGN_BASE_BRANCH} is at ${shown}, not the seed, and is checked out; left as is`);
    return;
  }
  await pinBranch(folder, DESIGN_BASE_BRANCH, seed);
  if (current)
    log("dna", `reset ${DESIGN_BASE_BRANCH} from ${shown} to the seed ${seed.slice(0, SHOWN_HASH)}`);
}

/**
 * Finds the commit with the seed page among the repository's first commits. There are several if the user has merged an
 * unrelated history. Null if there are no commits.
 */
async function findSeed(folder: string): Promise<string | null> {
  for (const ref of ["refs/heads/main", "HEAD"]) {
    const args = ["log", "--max-parents=0", "--format=%H%x00%s", ref, "--"];
    const { code, stdout } = await gitApp(folder, args);
    const roots = stdout.split("\n").filter(Boolean);
    if (code !== 0 || roots.length === 0) continue;
    const seed = roots.find((line) => line.endsWith(`\0${SEED.message}`)) ?? roots.at(-1);
    return seed?.split("\0", 1)[0] ?? null;
  }
  return null;
}

/** Returns the names of the designs that have been merged into the repository. */
export async function mergedDesigns(folder: string): Promise<string[]> {
  const { code, stdout } = await gitApp(folder, ["ls-tree", "-d", "-z", "--name-only", "main:output"]);
  return code === 0 ? stdout.split("\0").filter(Boolean) : [];
}
