import { seedRepository } from "../../agents/git/seed-repository.js";
import { isWordpressDeploysRepo } from "../../store/cowork/cowork-cards.js";
import { withNamedLock } from "../../store/named-lock.js";
import { getWordpressDeploysRepoDir } from "../../store/paths.js";
import { registerOwnProject } from "../../store/projects/own-project.js";
import type { ProjectRegistry } from "../../store/projects/project-registry.js";

const NAME = "WordPress Deploys";
const SEED = {
  files: {
    "README.md":
      "# WordPress Deploys\n\nCards in this project run a Deploy or Update session against a client's WordPress site. Nothing is built here directly; each session works against the target site over SSH.\n",
  },
  message: "seed wordpress-deploys repo",
};

/** Returns the slug of the project whose cards work on clients' WordPress sites. Creates it if it is missing. */
export function ensureWordpressDeploysProject(registry: ProjectRegistry): Promise<string> {
  return withNamedLock("wordpress-deploys-project", async () => {
    const folder = getWordpressDeploysRepoDir();
    await seedRepository(folder, SEED);
    const projects = await registry.listWithSlugs();
    const known = projects.find(({ repoPath }) => isWordpressDeploysRepo(repoPath));
    if (known) return known.slug;
    // A project from the team's cloud has no folder on this machine yet. One with a folder is the user's own, even if
    // it has the same name.
    const fromTeam = projects.find(({ name, repoPath }) => name === NAME && !repoPath);
    if (!fromTeam) return registerOwnProject(registry, { folder, name: NAME, slug: "wordpress-deploys" });
    await registry.setRepoPath(fromTeam.slug, folder);
    return fromTeam.slug;
  });
}
