import { latestReleaseTag } from "../../../agents/git/release-tag.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import type { ServerContext } from "../../context.js";
import { readOptional } from "../git-views/read-git.js";

/** Returns each project's latest release, by the project's id. Null if there is none, or if git can't read it. */
export async function releaseVersions({
  registry,
}: Pick<ServerContext, "registry">): Promise<Record<string, string | null>> {
  const projects = await registry.list();
  const versions = await mapInParallel(projects, GIT_CALLS_AT_ONCE, ({ repoPath }) =>
    readOptional(null, async () => (repoPath ? latestReleaseTag(repoPath) : null)),
  );
  return Object.fromEntries(projects.map(({ id }, index) => [id, versions[index] ?? null]));
}
