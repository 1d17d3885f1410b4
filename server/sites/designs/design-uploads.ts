import { randomUUID } from "node:crypto";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { EXAMPLE_FILE_RE } from "../../../common/designs/uploads.js";
import type { DesignServices } from "../../agents/context.js";
import { safeUploadName } from "../../agents/session/uploads.js";
import { getDesignUploadsDir } from "../../store/paths.js";

const UPLOAD_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export const storeDesignUpload: DesignServices["storeDesignUpload"] = async (name, bytes) => {
  const uploadId = randomUUID();
  const filename = safeUploadName(name);
  const folder = join(getDesignUploadsDir(), uploadId);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(join(folder, filename), bytes, { mode: 0o600 });
  return { uploadId, filename };
};

/**
 * Returns the file that a user uploaded as an example for a design. Null if there is none of a supported type. Checks
 * the id first, because it comes from a card, which anybody in the team can change.
 */
export const resolveStoredUpload: DesignServices["resolveStoredUpload"] = async (uploadId) => {
  if (!UPLOAD_ID.test(uploadId)) return null;
  const folder = join(getDesignUploadsDir(), uploadId);
  const names = await readdir(folder).catch(() => []);
  const name = names.find((each) => EXAMPLE_FILE_RE.test(each));
  return name === undefined ? null : { path: join(folder, name), name };
};

/**
 * Puts the example for a design where the design skill looks for it. Imports the code for archives only now, because
 * few sessions need it.
 */
export const placeDesignExample: DesignServices["placeDesignExample"] = async (...example) =>
  (await import("./place-example.js")).placeExampleInWorktree(...example);
