/*
 * Looks up an uploaded file by session and name and sends it as `application/octet-stream`,
 * whatever its extension is.
 */
import { basename, join } from "node:path";
import { getFocusAssetsDir } from "../../store/paths.js";
import { type Answer, SANDBOXED, sendNotFound } from "../exchange.js";
import { findFileIn, sendFile } from "../send-file.js";

/** Sends a file that was uploaded for a session in Focus. */
export const answerFocusAsset: Answer = async ({ query, response }) => {
  const sessionId = query.get("sessionId") ?? "";
  const name = basename(query.get("name") ?? "");
  // The id helps to choose the folder, so it may hold only hexadecimal digits in lower case and
  // hyphens, which leaves no room for separators or dots.
  if (!/^[0-9a-f-]{1,64}$/.test(sessionId) || !name) {
    sendNotFound(response);
    return;
  }
  const folder = getFocusAssetsDir(sessionId);
  const found = await findFileIn(folder, join(folder, name));
  if (typeof found === "string") sendNotFound(response);
  else await sendFile(response, found.file, { ...SANDBOXED, "content-type": "application/octet-stream" });
};
