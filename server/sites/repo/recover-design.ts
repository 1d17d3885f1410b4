import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DnaPushResult } from "../../../common/designs/sync-failure.js";
import { entryExists } from "../../lib/file-there.js";
import { getDesignRepoDir } from "../../store/paths.js";
import { type DnaPushInput, repoPathOfInput } from "./copy-design.js";
import { crawlPublishedSite } from "./crawl-site.js";
import { withDesignRepo } from "./design-repo.js";
import { failureOf, pushFolder } from "./push-design.js";

const LIMITS = { maxPages: 500, maxBytes: 2 * 1024 ** 3 };

/** Rebuilds a design from its published pages. Files that only scripts load will be missing. */
export async function recoverDesignFromPages(
  input: DnaPushInput,
  crawl = crawlPublishedSite,
): Promise<DnaPushResult> {
  const repoPath = repoPathOfInput(input);
  const folder = await mkdtemp(join(tmpdir(), "dna-recover-"));
  try {
    const { pages, truncated } = await crawl(input.url ?? "", folder, LIMITS);
    if (pages === 0 || !(await entryExists(join(folder, "index.html"))))
      return { pushed: false, repoPath, reason: "crawl produced no pages", code: "no-output" };
    if (truncated && (await hasOutput(repoPath)))
      return {
        pushed: false,
        repoPath,
        reason: "the published pages could not be fetched whole, and the shared repo has this design already",
        code: "no-output",
      };
    return await pushFolder(input, folder, "resync", " from Pages");
  } catch (error) {
    return { pushed: false, repoPath, ...failureOf(error) };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Whether the shared repository has files for this design. Fetches the team's newest state first. */
function hasOutput(repoPath: string): Promise<boolean> {
  return withDesignRepo(() => entryExists(join(getDesignRepoDir(), repoPath, "output")));
}
