/*
 * Connects a project from the team cloud to a folder on this machine. It finds the project by what
 * the user typed, makes sure that the folder is there, cloning it if needed, and then registers
 * the project and syncs its brain files. The design project is special: its repository is prepared
 * locally and never cloned here. Registration comes last, because it needs the folder.
 */
import { stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { DESIGN_DNA_PROJECT_NAME } from "../../common/team-project.js";
import { cloneAddress, cloneAtTerminal, joinProject } from "../../server/api/project/cloud/join-project.js";
import { type CloudProject, listCloudProjects } from "../../server/api/project/cloud/team-projects.js";
import { findLiveOwner } from "../../server/boot/ownership.js";
import { errorMessage } from "../../server/lib/log.js";
import { prepareDesignDnaRepo } from "../../server/sites/designs/design-dna-repo.js";
import { requireCloud } from "../../server/store/cloud/require-cloud.js";
import type { CloudAccess } from "../../server/store/context.js";
import { findNamedProject } from "../find-project.js";
import { openContext } from "../open-context.js";
import { fail, oneLine, print, printError } from "../output.js";
import { serverRpcClient } from "../server-client.js";

/** Sets up one of the team's projects on this machine. */
export async function joinFromCloud(words: string, options: { path?: string }): Promise<void> {
  const ctx = await openContext();
  const cloud = requireCloud(ctx);
  const project = await findTeamProject(cloud, words);
  // The reason has already been printed where the search failed.
  if (!project) return;
  const { slug } = project;
  const isDesigns = project.name === DESIGN_DNA_PROJECT_NAME;
  // Null means that there is no address to clone from. That stops the command only if the folder
  // is missing too.
  const url = isDesigns ? null : cloneAddress(project);
  // The design project has a fixed place, so --path has no effect on it. For others the default is
  // a folder named after the slug, below the current one.
  const target = isDesigns
    ? await prepareDesignDnaRepo()
    : resolve(options.path ?? join(process.cwd(), slug));
  // Any failure of `stat` counts as not there.
  const isThere = await stat(target).then(
    () => true,
    () => false,
  );
  if (isDesigns) print(oneLine(`Vediza DAV uses this machine's own repository at ${target}.`));
  else if (!isThere && !url) return fail(nothingToClone(project, target));
  else if (!isThere) {
    print(oneLine(`Cloning ${url} → ${target}...`));
    await cloneAtTerminal(ctx, cloud, project, target);
  } else {
    if (!url)
      printError(
        oneLine(
          `This project has no git remote on Voxbury, so ${target} cannot be confirmed as its repository.`,
        ),
      );
    print(oneLine(`Path ${target} already exists — skipping clone.`));
  }

  // Must be asked before joining, because joining registers the project and the answer would then
  // be yes each time.
  const isKnown = (await ctx.registry.resolveSlug(slug)) === slug;
  // The folder is already in place, cloned above or there before, so the join must not clone
  // again.
  const request = { slug, localPath: target, clone: false };
  // If a server is running, let it join the project. It has the old board in memory, and would keep using that.
  const owner = await findLiveOwner();
  const { brain, needsTickets } = owner
    ? await serverRpcClient(owner.port).mutate("project.joinProject", request)
    : await joinProject(ctx, request);
  print(oneLine(isKnown ? "Project already registered locally." : `Registered project "${project.name}".`));
  if (needsTickets)
    print(
      "  Marrowby: choose this project's Marrowby project in the board's Project settings, Marrowby tab.",
    );
  if (brain.filesUpdated.length > 0) print(oneLine(`Brain files synced: ${brain.filesUpdated.join(", ")}`));
  // Problems with the brain files are only warnings. The project is joined all the same, and the
  // last line then leaves out that the files were synced.
  const hasWarnings = brain.errors.length > 0;
  if (hasWarnings) printError(oneLine(`Brain sync warnings: ${brain.errors.join("; ")}`));
  const synced = hasWarnings ? "" : " Brain files synced.";
  print(oneLine(`Joined project '${project.name}' at ${target}.${synced} Open plenara to see the board.`));
}

async function findTeamProject(cloud: CloudAccess, words: string): Promise<CloudProject | null> {
  const listed = await listCloudProjects(cloud, "Failed to fetch projects from cloud").catch((error) => {
    const reason = errorMessage(error);
    // A message that already says what failed is shown as it is. Others, such as network errors,
    // get an introduction.
    fail(reason.startsWith("Failed to fetch") ? reason : `Failed to connect to cloud: ${reason}`);
    return null;
  });
  return listed && findNamedProject(words, listed);
}

function nothingToClone({ name, repo_url: url }: CloudProject, target: string): string {
  // A stored address can exist and still be of no use for cloning, so the message tells the two
  // cases apart.
  const why = url ? `its stored repository, ${url}, is a folder on another machine` : "it has no repo_url";
  return `${name} has no shared repository to clone (${why}), and ${target} does not exist. Pass --path to a folder you already have.`;
}
