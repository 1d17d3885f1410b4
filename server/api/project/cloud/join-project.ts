import { resolve } from "node:path";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { DESIGN_DNA_PROJECT_NAME, slugRefusal } from "../../../../common/team-project.js";
import {
  assertCloneOf,
  cloneForJoin,
  isRemoteRepoUrl,
  NoSuchFolderError,
  NotThatRepositoryError,
} from "../../../agents/git/repo-identity.js";
import { pullBrain } from "../../../cloud/brain/pull-brain.js";
import { linkMarrowbyProject, type ProjectLinkStatus } from "../../../integrations/tickets/marrowby.js";
import { errorMessage, logFailure } from "../../../lib/log.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { typedFolder } from "../../../lib/typed-folder.js";
import { prepareDesignDnaRepo } from "../../../sites/designs/design-dna-repo.js";
import { requireCloud } from "../../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../../store/context.js";
import { setCloudSynced } from "../../../store/projects/set-cloud-synced.js";
import { FolderNotTrustedError } from "../../../store/trust/folder-trust.js";
import type { ServerContext } from "../../context.js";
import { asBadRequest } from "../as-bad-request.js";
import { moveBoardToCloud, withMoveLock } from "./move-board.js";
import { assertOfThisCloud } from "./read-from-cloud.js";
import { type CloudProject, listCloudProjects, SYNC_OFF } from "./team-projects.js";

type Context = Pick<ServerContext, "registry" | "getCloudConfig" | "evictBoardManager" | "config">;

export interface JoinInput {
  slug: string;
  /** The folder for the project's code. Empty if the user only wants to browse the board. */
  localPath: string;
  clone?: boolean;
}

export interface JoinedProject {
  id: string | undefined;
  slug: string;
  name: string;
  localPath: string;
  browseOnly: boolean;
  /** The result of downloading the project's memory files. */
  brain: { filesUpdated: string[]; errors: string[] };
  /** Whether the user must choose the matching project of the ticket service. */
  needsTickets: boolean;
}

/** Adds a project of the team cloud to this machine. */
export async function joinProject(ctx: Context, input: JoinInput): Promise<JoinedProject> {
  const { slug } = input;
  const cloud = requireCloud(ctx, SYNC_OFF);
  const listed = await listCloudProjects(cloud, "Failed to fetch projects from Voxbury");
  const shared = listed.find((project) => project.slug === slug);
  if (!shared) throw new RpcError("NOT_FOUND", `Project '${slug}' not found in Voxbury.`);
  const refusal = slugRefusal(shared);
  if (refusal) throw new RpcError("BAD_REQUEST", refusal);
  // After a second click, this waits for the first one's clone, and then finds that the project is already here.
  return withMoveLock(slug, () => join(ctx, cloud, shared, input));
}

async function join(
  ctx: Context,
  cloud: CloudAccess,
  shared: CloudProject,
  { localPath, clone = false }: JoinInput,
): Promise<JoinedProject> {
  const { registry } = ctx;
  const { slug, name } = shared;
  const known = await knownHere(ctx, slug);
  assertOfThisCloud(known, cloud);
  // If the user had the repository here before it was shared, they keep working in that folder.
  const ownFolder = known && !known.cloudSynced ? known.repoPath : "";
  const chosenFolder = localPath.trim() ? localPath : ownFolder;
  const browseOnly = !chosenFolder;
  const isDesigns = name === DESIGN_DNA_PROJECT_NAME;
  const folder = browseOnly ? "" : isDesigns ? await prepareDesignDnaRepo() : typedFolder(chosenFolder);
  const address = cloneAddress(shared);

  await assertFolderUnused(ctx, slug, known, folder);
  const hasCode = !browseOnly && !isDesigns;
  if (hasCode) await provideClone(folder, shared, { clone });

  await asBadRequest("Failed to register project", async () => {
    if (!known) await registry.add(folder, name, null, slug);
    else if (folder && !known.repoPath) await registry.setRepoPath(slug, folder);
  });
  await enterCloud(ctx, cloud, slug, known);

  // The project is on this machine now, so don't throw if one of the next steps fails.
  let tickets: ProjectLinkStatus = "skipped";
  if (hasCode && address) {
    tickets = await linkMarrowbyProject(ctx.config, slug, folder).catch((error: unknown) => {
      logFailure("project.join", `${slug} could not be linked to its tickets`, error);
      return "skipped" as const;
    });
  }
  let brain: JoinedProject["brain"] = { filesUpdated: [], errors: [] };
  if (!browseOnly) {
    brain = await pullBrain(slug, folder, cloud).catch((error: unknown) => {
      logFailure("project.join", `The memory of ${slug} could not be fetched`, error);
      return { filesUpdated: [], errors: [errorMessage(error)] };
    });
  }
  const needsTickets = tickets === "choose" || tickets === "none";
  const { id } = (await registry.get(slug)) ?? {};
  return { id, slug, name, localPath: folder, browseOnly, brain, needsTickets };
}

async function knownHere({ registry }: Context, slug: string): Promise<ProjectMeta | null> {
  return (await registry.resolveSlug(slug)) === slug ? registry.get(slug) : null;
}

/**
 * Returns the URL from which the team's repository can be cloned. Null if it is only a folder on a colleague's machine.
 */
export function cloneAddress({ repo_url: url }: Pick<CloudProject, "repo_url">): string | null {
  return url && isRemoteRepoUrl(url) ? url.trim() : null;
}

/** Clones the repository for the command line. In the terminal, git can ask for a login. */
export async function cloneAtTerminal(
  ctx: Context,
  cloud: CloudAccess,
  shared: CloudProject,
  folder: string,
): Promise<void> {
  const known = await knownHere(ctx, shared.slug);
  assertOfThisCloud(known, cloud);
  await assertFolderUnused(ctx, shared.slug, known, folder);
  await provideClone(folder, shared, { clone: true, prompt: true });
}

/**
 * Throws if the project is already in another folder, or if another project uses the given folder. Call this before
 * anything is written.
 */
async function assertFolderUnused(
  { registry }: Context,
  slug: string,
  known: ProjectMeta | null,
  folder: string,
): Promise<void> {
  if (known?.repoPath) {
    if (folder && resolve(known.repoPath) === folder) return;
    throw new RpcError("CONFLICT", `${known.name} is already on this machine at ${known.repoPath}.`);
  }
  if (!folder) return;
  const projects = await registry.listWithSlugs();
  const owner = projects.find(
    (project) => project.slug !== slug && project.repoPath && resolve(project.repoPath) === folder,
  );
  if (owner) {
    const sentence = `${folder} is already registered as "${owner.name}". Choose another folder.`;
    throw new RpcError("CONFLICT", sentence);
  }
}

/**
 * Messages of a git server that refuses access. The bracket after "permission denied" is missing if a file on this
 * machine is the problem.
 */
const NO_ACCESS =
  /repository not found|permission denied \(|authentication failed|could not read username|error: 403/i;

async function provideClone(
  folder: string,
  shared: CloudProject,
  { clone, prompt }: { clone: boolean; prompt?: boolean },
): Promise<void> {
  const { name, repo_url: repoUrl } = shared;
  const address = cloneAddress(shared);
  if (!address) {
    if (!clone) return;
    const elsewhere = repoUrl && !repoUrl.includes("::") ? `: ${repoUrl} is a folder on another machine` : "";
    throw new RpcError(
      "BAD_REQUEST",
      `${name} has no shared repository to clone${elsewhere}. Choose a folder you already have, or join browse-only.`,
    );
  }
  try {
    await (clone ? cloneForJoin(folder, address, { prompt }) : assertCloneOf(folder, address));
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    if (error instanceof NotThatRepositoryError) throw new RpcError("CONFLICT", error.message);
    if (error instanceof NoSuchFolderError) throw new RpcError("BAD_REQUEST", error.message);
    const reason = errorMessage(error);
    if (NO_ACCESS.test(reason)) {
      const sentence = `Git on this computer has no access to the files of ${name}. Ask whoever looks after ${address}.`;
      throw new RpcError("FORBIDDEN", sentence);
    }
    throw new RpcError("INTERNAL_SERVER_ERROR", `Git clone failed: ${reason}`);
  }
}

/**
 * Makes the project use the team cloud's board. First sends the cards that are on this machine, because they would
 * disappear otherwise. If the project was in this cloud before, only sends those that were created or changed since.
 */
async function enterCloud(
  ctx: Context,
  cloud: CloudAccess,
  slug: string,
  known: ProjectMeta | null,
): Promise<void> {
  if (!known || known.cloudSynced) return setCloudSynced(ctx, slug, true);
  const { failures } = await moveBoardToCloud(ctx, slug, cloud);
  if (failures.length === 0) return;
  throw new RpcError(
    "INTERNAL_SERVER_ERROR",
    `${known.name} was not joined, since its cards could not be put into Voxbury: ${failures.join("; ")}.`,
  );
}
