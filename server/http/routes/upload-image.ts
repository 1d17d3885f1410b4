/*
 * Stores an uploaded file in a folder that depends on what the upload is for. `uploadImage` picks
 * a target from the query, reads the body and asks the matching entry of `TARGETS` for a `Save`, a
 * function that already knows its folder. It then calls this function with the name and the bytes.
 * An entry that can't find its record throws an `UploadRefusedError`, whose status becomes the
 * answer's status.
 */
import { join } from "node:path";
import type { ProjectMeta } from "../../../common/records/project.js";
import { findFolderTrouble } from "../../agents/session/card-session.js";
import {
  type StoredUpload,
  storeUpload,
  storeWorktreeUpload,
  UploadRefusedError,
} from "../../agents/session/uploads.js";
import type { ServerContext } from "../../api/context.js";
import { getBlueprintImageTmpDir, getFocusAssetsDir } from "../../store/paths.js";
import { type Answer, sendJson, sentenceOf } from "../exchange.js";
import { findSession } from "../find-session.js";
import { readUpload, refuseTooLarge, refuseUpload } from "../read-upload.js";

type Save = (filename: string, bytes: Buffer) => Promise<StoredUpload>;

/** What a file can be uploaded for. If a request names several targets, the first one in this list counts. */
const TARGETS: Record<string, (ctx: ServerContext, id: string, kind: string | null) => Promise<Save>> = {
  async focus(ctx, id, kind) {
    // A malformed id gives `false` without opening the store, and then gets the same 404 as an
    // unknown one.
    const session = isRecordId(id) && (await (await ctx.getFocusStore()).get(id));
    if (!session) throw new UploadRefusedError(404, `No focus session found for "${id}"`);
    const folder = getFocusAssetsDir(id);
    return saveIn(kind === "file" ? join(folder, "files") : folder);
  },
  async blueprint(ctx, id) {
    const blueprint = isRecordId(id) && (await (await ctx.getBlueprintStore()).get(id));
    if (!blueprint) throw new UploadRefusedError(404, `No blueprint found for "${id}"`);
    return saveIn(getBlueprintImageTmpDir(id));
  },
  async taskId(ctx, id) {
    const found = await findSession(ctx, id);
    if (!found) throw new UploadRefusedError(404, `No active session found for taskId "${id}"`);
    // Passes the session's workspace, so the file lands where that session works, even if this
    // isn't the project's own folder.
    return saveForAgent(found.project, found.session.workspacePath);
  },
  async slug(ctx, key) {
    const project = await ctx.registry.get(key);
    if (!project) throw new UploadRefusedError(404, `No project found for slug "${key}"`);
    return saveForAgent(project);
  },
};

/** Stores a picture or file where the agent, Focus session or blueprint that it is for can find it. */
export const uploadImage: Answer = async ({ request, response, query, site }) => {
  const filename = query.get("filename");
  // An empty value counts as absent, so `?focus=&slug=a` picks `slug`.
  const target = Object.keys(TARGETS).find((name) => query.get(name));
  if (!filename || !target) {
    const sentence = "filename plus one of (taskId, slug, focus, blueprint) query params are required";
    refuseUpload(request, response, 400, sentence);
    return;
  }
  try {
    const bytes = await readUpload(request);
    if (!bytes) {
      refuseTooLarge(request, response, filename);
      return;
    }
    // The target is resolved after the body has been read, so the 404 for an unknown id comes only
    // when the upload has arrived.
    const save = await TARGETS[target]?.(site.ctx, query.get(target) ?? "", query.get("kind"));
    sendJson(response, 200, await save?.(filename, bytes));
  } catch (error) {
    // Anything but a deliberate refusal, such as a failed write, becomes a 500.
    const status = error instanceof UploadRefusedError ? error.statusCode : 500;
    sendJson(response, status, { error: sentenceOf(error) });
  }
};

function isRecordId(id: string): boolean {
  return /^[0-9a-f-]+$/.test(id);
}

function saveIn(folder: string): Save {
  return (filename, bytes) => storeUpload(folder, filename, bytes);
}

/**
 * Prefers a workspace that is given and not empty, and otherwise takes the project's `repoPath`.
 * With neither, the upload is refused with 400.
 */
async function saveForAgent(project: Pick<ProjectMeta, "repoPath">, workspace?: string): Promise<Save> {
  const folder = workspace || project.repoPath;
  if (!folder) throw new UploadRefusedError(400, "Could not resolve save location");
  // Only the project's own folder is examined for trouble. For a different workspace the
  // comparison gives `false`, and the upload goes on.
  const trouble = folder === project.repoPath && (await findFolderTrouble(project, "attach the file again"));
  if (trouble) throw new UploadRefusedError(409, trouble);
  return (filename, bytes) => storeWorktreeUpload(folder, filename, bytes);
}
