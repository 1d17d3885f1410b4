import { basename, join } from "node:path";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { slugOfName } from "../../../../common/slug.js";
import { resolveClaudeBinary } from "../../../agents/agent/agent-binary.js";
import { installMemoryCaptureHook } from "../../../agents/agent/agent-hooks.js";
import { enhanceClaudeMd } from "../../../agents/agent/enhance-claude-md.js";
import { INSTRUCTIONS_FILE, noteDraft } from "../../../agents/memory/drafted-file.js";
import { hideSessionFiles } from "../../../agents/worktrees/exclude.js";
import { linkMarrowbyProject } from "../../../integrations/tickets/marrowby.js";
import { signatureOf } from "../../../lib/atomic-write.js";
import { log, logFailure, logWarning } from "../../../lib/log.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { typedFolder } from "../../../lib/typed-folder.js";
import { isRefusal } from "../../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../../store/context.js";
import type { ServerContext } from "../../context.js";
import { asBadRequest } from "../as-bad-request.js";
import { writeInstructionsFile } from "../instructions-file.js";
import { moveBoardToCloud, withMoveLock } from "./move-board.js";
import { reasonOf } from "./read-from-cloud.js";
import { createCloudProject } from "./sync-project.js";

type Context = Pick<ServerContext, "registry" | "getCloudConfig" | "evictBoardManager" | "config">;

export interface NewProject {
  /** The project's folder. Empty for a client without code. */
  repoPath: string;
  name?: string;
  parentFolderId?: string | null;
  cloudSync?: boolean;
}

export type AddedProject = ProjectMeta & {
  slug: string;
  cloudSynced: boolean;
  /** Why the project isn't in the team cloud, or not completely. It is on this machine anyway. */
  cloudError: string | null;
  /** Whether Claude is writing the project's instructions, because its folder has none. */
  draftsInstructions: boolean;
};

const RETRY_HINT = "Click Sync to Voxbury in Project Settings to try again.";

/** Adds a folder as a project to this machine and, unless the user doesn't want that, to the team cloud. */
export async function addProject(
  ctx: Context,
  { repoPath, name, parentFolderId = null, cloudSync = true }: NewProject,
): Promise<AddedProject> {
  const { registry } = ctx;
  const folder = typedFolder(repoPath);
  if (!folder && !name?.trim()) throw new RpcError("BAD_REQUEST", "Give the project a name or a folder.");
  // The slug is empty if the name has no Latin letters. The registry then chooses one.
  const wanted = slugOfName(name?.trim() || basename(folder));
  if (wanted && (await registry.resolveSlug(wanted)) === wanted) {
    throw new RpcError(
      "CONFLICT",
      `A project named "${wanted}" is already on this machine. Choose another name.`,
    );
  }
  const added = await asBadRequest("Failed to register project", () =>
    registry.add(folder, name, parentFolderId),
  );
  const slug = (await registry.resolveSlug(added.id)) ?? wanted;

  const cloud = cloudSync ? ctx.getCloudConfig() : null;
  const cloudError = cloud && (await withMoveLock(slug, () => shareProject(ctx, cloud, slug, added)));
  const isSynced = (await registry.get(slug))?.cloudSynced === true;
  if (!isSynced) await registry.updateMeta(slug, { cloudSynced: false });
  const hasNone = folder !== "" && (await signatureOf(join(folder, INSTRUCTIONS_FILE))) === null;
  const draftsInstructions = hasNone && (await resolveClaudeBinary()) !== null;
  if (draftsInstructions) void draftInstructions(folder, added.name);
  const project = (await registry.get(slug)) ?? added;
  return { ...project, slug, cloudSynced: isSynced, cloudError, draftsInstructions };
}

/** Puts the project into the team cloud. Returns an error message for the user. Null if it succeeded. */
async function shareProject(
  ctx: Context,
  cloud: CloudAccess,
  slug: string,
  project: ProjectMeta,
): Promise<string | null> {
  try {
    if (!(await createCloudProject(cloud, slug, project))) {
      return `Voxbury already has a project named "${slug}". Remove this project from this machine, then add it again with another name.`;
    }
    await enterCloud(ctx, cloud, slug);
    if (!project.repoPath) return null;
    await installMemoryCaptureHook(project.repoPath, slug).catch(() => undefined);
    // The hook contains paths of this machine, so nobody should commit it.
    await hideSessionFiles(project.repoPath);
    await linkMarrowbyProject(ctx.config, slug, project.repoPath);
    return null;
  } catch (error) {
    if (isRefusal(error)) {
      const reason = error.reason ? `: ${error.reason}` : "";
      return `Voxbury answered HTTP ${error.status}${reason}. ${RETRY_HINT}`;
    }
    const reason = reasonOf(error);
    logWarning("project.add", `cloud project create failed for ${project.name}: ${reason}`);
    return `Could not sync to Voxbury: ${reason}. ${RETRY_HINT}`;
  }
}

/** Sends the project's board to the team cloud. It only has cards if the project was on this machine before. */
async function enterCloud(ctx: Context, cloud: CloudAccess, slug: string): Promise<void> {
  const { failures } = await moveBoardToCloud(ctx, slug, cloud);
  if (failures.length > 0) throw new Error(failures.join("; "));
}

/**
 * Has Claude write an instructions file, because agents work better with one. Keeps a file that the user has written in
 * the meantime.
 */
async function draftInstructions(folder: string, name: string): Promise<void> {
  const path = join(folder, INSTRUCTIONS_FILE);
  try {
    const { enhancedContent } = await enhanceClaudeMd({ rawContent: "", projectName: name });
    if (!enhancedContent.trim() || (await signatureOf(path)) !== null) return;
    await noteDraft(folder, enhancedContent);
    await writeInstructionsFile(folder, enhancedContent);
    log("project.add", `auto-generated CLAUDE.md for ${name} at ${path}`);
  } catch (error) {
    logFailure("project.add", `CLAUDE.md auto-init failed for ${name}`, error);
  }
}
