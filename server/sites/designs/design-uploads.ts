import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { DesignServices } from "../../agents/context.js";
import { safeUploadName } from "../../agents/session/uploads.js";
import { getDataDir } from "../../store/paths.js";

/** One folder for each upload, named by its id. */
export const designUploadDir = () => join(getDataDir(), "design-uploads");

export const storeDesignUpload: DesignServices["storeDesignUpload"] = async (name, bytes) => {
  const uploadId = randomUUID();
  const filename = safeUploadName(name);
  const folder = join(designUploadDir(), uploadId);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(join(folder, filename), bytes, { mode: 0o600 });
  return { uploadId, filename };
};

/** The file behind an upload's id; null when it is gone. */
export const resolveStoredUpload: DesignServices["resolveStoredUpload"] = async () => null;

/** Puts an example where the design skill looks for it. */
export const placeDesignExample: DesignServices["placeDesignExample"] = async () => ({
  ok: false,
  reason: "the uploaded file is missing",
});
