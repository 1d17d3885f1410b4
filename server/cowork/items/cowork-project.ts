import { COWORK_BASE_REF, COWORK_PROJECT_NAME } from "../../../common/cowork/cowork-project.js";
import { pinBranch, seedRepository } from "../../agents/git/seed-repository.js";
import { SESSION_FILES } from "../../agents/session/session-files.js";
import { addExcludeEntries } from "../../agents/worktrees/exclude.js";
import { isCoworkRepo } from "../../store/cowork/cowork-cards.js";
import { withNamedLock } from "../../store/named-lock.js";
import { getCoworkRepoDir } from "../../store/paths.js";
import { registerOwnProject } from "../../store/projects/own-project.js";
import type { ProjectRegistry } from "../../store/projects/project-registry.js";

const SEED = {
  files: {
    "README.md":
      "# Cowork handoffs\n\nScratch workspace for Cowork chats and skill results continued in Claude Code.\n",
  },
  message: "seed cowork repo",
};

/** Files that are never a result: a run's checklist, the agent's own folder, and files that macOS creates. */
const EXCLUDED = [SESSION_FILES.runStatus, ".claude/", ".DS_Store"];

/** Returns the slug of the project with Cowork's cards. Creates the project and its repository if necessary. */
export function ensureCoworkProject(registry: ProjectRegistry): Promise<string> {
  return withNamedLock("cowork-project", async () => {
    const folder = getCoworkRepoDir();
    const first = await seedRepository(folder, SEED);
    // Reset the branch from which every run starts, because an agent without restrictions may have committed to it.
    await pinBranch(folder, COWORK_BASE_REF, first);
    // Ignore errors, because runs would then only list a few files too many.
    await addExcludeEntries(folder, EXCLUDED).catch(() => undefined);
    const own = { folder, name: COWORK_PROJECT_NAME, slug: "cowork" };
    return (await findProject(registry)) ?? registerOwnProject(registry, own);
  });
}

async function findProject(registry: ProjectRegistry): Promise<string | null> {
  const projects = await registry.listWithSlugs();
  return projects.find(({ repoPath }) => isCoworkRepo(repoPath))?.slug ?? null;
}
