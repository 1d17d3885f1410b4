import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import { withNamedLock } from "../../store/named-lock.js";
import type { ProjectRegistry } from "../../store/projects/project-registry.js";
import { prepareDesignDnaRepo } from "./design-dna-repo.js";

/** Returns the slug of the project for designs. Creates the project and its repository if they are missing. */
export function ensureDesignDnaProject(registry: ProjectRegistry): Promise<string> {
  return withNamedLock("design-dna-project", async () => {
    const folder = await prepareDesignDnaRepo();
    const projects = await registry.listWithSlugs();
    const known = projects.find(({ name }) => name === DESIGN_DNA_PROJECT_NAME);
    if (known) {
      // A project that came from the team's cloud has no folder on this machine yet, so set it.
      if (!known.repoPath) await registry.setRepoPath(known.slug, folder);
      return known.slug;
    }
    const { id } = await registry.add(folder, DESIGN_DNA_PROJECT_NAME);
    const slug = await registry.resolveSlug(id);
    if (!slug) throw new Error("Could not resolve Vediza DAV project slug");
    return slug;
  });
}
