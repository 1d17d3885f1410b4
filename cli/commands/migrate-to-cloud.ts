/*
 * Copies boards that exist only on this machine to the team cloud. After checking the settings and
 * the connection, it fetches the cloud's projects once and compares each local project with that
 * list. Projects are handled one after another, and one that fails is noted for the summary while
 * the rest go on. Local boards stay in place.
 */
import { withoutTrailingSlashes } from "../../common/without-end.js";
import { originUrlOf, sameRepository } from "../../server/agents/git/repo-identity.js";
import { createCloudProject } from "../../server/api/project/cloud/sync-project.js";
import { type CloudProject, listCloudProjects } from "../../server/api/project/cloud/team-projects.js";
import { errorMessage } from "../../server/lib/log.js";
import { pushLocalBoard } from "../../server/store/board/push-board.js";
import { NOTHING } from "../../server/store/cloud/answer-shapes.js";
import { askCloud } from "../../server/store/cloud/ask-cloud.js";
import { isRefusal } from "../../server/store/cloud/cloud-error.js";
import type { CloudAccess } from "../../server/store/context.js";
import { openContext } from "../open-context.js";
import { fail, oneLine, print } from "../output.js";

/**
 * Taken from openContext and its registry, so these types follow any change there.
 */
type Context = Awaited<ReturnType<typeof openContext>>;
type Project = Awaited<ReturnType<Context["registry"]["listWithSlugs"]>>[number];

/** Uploads the boards of all projects that are only on this machine to the team cloud. */
export async function migrateToCloud(): Promise<void> {
  const ctx = await openContext();
  const { cloud } = ctx.config;
  if (!cloud?.enabled)
    return fail(
      "Error: Cloud sync is not enabled in config. Enable it first via Settings → Connections → Voxbury.",
    );
  if (!cloud.workersUrl) return fail("Error: cloud.workersUrl is not set in config.json.");
  const access = ctx.getCloudConfig();
  if (!access) return fail("Error: cloud.apiToken is not set in config.json.");
  const listed = await connect(access);
  // connect has already printed the reason.
  if (!listed) return;

  const projects = await ctx.registry.listWithSlugs();
  if (projects.length === 0) return print("No local projects found.");
  print(`Found ${projects.length} local project(s). Starting migration...`);
  print("");
  const refused: { slug: string; error: string }[] = [];
  let [migrated, uploaded] = [0, 0];
  for (const project of projects) {
    const { slug, name } = project;
    print(oneLine(`Migrating project "${name}" (${slug})...`));
    try {
      const cards = await migrate(access, project, listed);
      print(`  ${cards} card(s) uploaded.`);
      // Counted only after the whole project went through. If 3 of 10 cards fail, the project is
      // listed as failed and its other 7 aren't in the total.
      migrated += 1;
      uploaded += cards;
    } catch (error) {
      print(oneLine(`  ${errorMessage(error)}`));
      refused.push({ slug, error: errorMessage(error) });
    }
  }
  print("");
  print("--- Migration complete ---");
  print(`Projects migrated: ${migrated}`);
  print(`Cards uploaded:    ${uploaded}`);
  if (refused.length > 0) {
    print("");
    print(`Skipped/failed projects (${refused.length}):`);
    for (const { slug, error } of refused) print(oneLine(`  - ${slug}: ${error}`));
    // Projects that are already in the cloud are listed as skipped but don't make the command
    // fail. Any other reason sets exit code 1.
    if (refused.some(({ error }) => error !== IN_CLOUD)) process.exitCode = 1;
  }
  print("");
  print("Local data has been preserved and is still available as a fallback.");
}

/**
 * Both the message for the user and the mark by which the summary recognizes a harmless skip.
 * Compare with this constant, not with a copy of the text.
 */
const IN_CLOUD = "Already in the team cloud";

/** Returns the cloud's projects. Null if it can't be reached. */
async function connect(cloud: CloudAccess): Promise<CloudProject[] | null> {
  const url = withoutTrailingSlashes(cloud.workersUrl);
  print(`Testing connectivity to ${url} ...`);
  try {
    // Only success matters here, not the content of the answer. A failure ends the command before
    // any project is touched.
    await askCloud({ ...cloud }, "/health", NOTHING);
    const listed = await listCloudProjects(cloud, "Failed to fetch projects from cloud");
    print("Connected successfully.");
    print("");
    return listed;
  } catch (error) {
    // A refusal means that the server was reached and answered with an error status. Anything else
    // is reported as not reaching it.
    if (isRefusal(error)) fail(`Health check failed: ${error.status} ${error.message}`);
    else fail(`Could not reach the Workers API: ${errorMessage(error)}`);
    return null;
  }
}

/** Uploads a project's board. Returns the number of uploaded cards. */
async function migrate(
  cloud: CloudAccess,
  project: Project,
  listed: readonly CloudProject[],
): Promise<number> {
  const { slug, repoPath } = project;
  if (project.cloudSynced || project.cloudBrain) throw new Error(IN_CLOUD);
  // The same slug alone doesn't prove that it is the same project, so the repositories are
  // compared before cards go into it.
  const namesake = listed.find((other) => other.slug === slug);
  if (namesake) {
    // Without a local folder or an origin there is nothing to compare, and the project is refused
    // rather than mixed with a stranger's board.
    const origin = repoPath ? await originUrlOf(repoPath) : null;
    const isSame = origin !== null && !!namesake.repo_url && sameRepository(origin, namesake.repo_url);
    if (!isSame) throw new Error(`Voxbury already has a project named "${slug}"`);
  } else {
    const isNew = await createCloudProject(cloud, slug, project).catch((error: unknown) => {
      throw new Error(`Create project: ${errorMessage(error)}`);
    });
    // The list was fetched at the start, so the slug can have been taken since then. Creating
    // reports that, and no cards are sent.
    if (!isNew) throw new Error(`Voxbury already has a project named "${slug}"`);
  }
  const { cardsCreated, failures } = await pushLocalBoard(slug, cloud);
  // Some cards may already be in the cloud at this point. The project still counts as failed, so
  // that the user sees which cards are missing.
  if (failures.length > 0) throw new Error(`${failures.length} could not be sent: ${failures.join("; ")}`);
  return cardsCreated;
}
