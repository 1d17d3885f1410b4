import { join } from "node:path";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import { git } from "../../../test/bench/index.js";
import { ensureDesignDnaProject } from "../designs/design-project.js";
import { openPublishing } from "../publish/publishing.fixture.js";
import { writeText } from "../repo/design-repo.fixture.js";
import { createSiteUpdateCard } from "./create-update-card.js";

/** Opens a live site that was made from a design in the shared repository. */
export async function openLiveSite(files: Record<string, string>, sitePath = "clients/acme/site") {
  const publishing = await openPublishing();
  const { ctx, shared, host } = publishing;
  const slug = await ensureDesignDnaProject(ctx.registry);
  const below = Object.entries(files).map(([path, text]) => [`${sitePath}/output/${path}`, text]);
  if (below.length > 0) await shared.colleague.push(Object.fromEntries(below));
  const site: DeployedSite = {
    ...{ id: "7", name: "Acme", clientSlug: "acme", repoPath: sitePath },
    ...{ status: "deployed", liveUrl: "https://acme.example" },
  };
  host.sites.push({ ...site });
  return {
    ...{ ...publishing, slug, site },
    /** Creates a card that changes the site. Also returns the folder of its pages. */
    async update(title: string, more: { site?: DeployedSite } = {}) {
      const { card, worktreePath } = await createSiteUpdateCard(ctx, slug, more.site ?? site, {
        title,
        prompt: (folder) => `Change ${folder}`,
      });
      const pages = join(worktreePath, "output", card.dnaOutputSlug ?? "");
      return {
        ...{ card, worktreePath, pages },
        write: (path: string, text: string) => writeText(join(pages, path), text),
        git: (...args: string[]) => git(worktreePath, ...args),
      };
    },
    /** Returns a file from the folder that the list of sites names as the site's source. */
    published: (path: string) => shared.published(`${host.sites[0]?.repoPath}/output/${path}`),
  };
}
