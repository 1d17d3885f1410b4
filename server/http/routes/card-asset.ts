/*
 * Answers with one file from a card's folder, which the query names by `slug`, `cardId` and
 * `name`. These parts are checked before they form a path, then the file is looked up in the
 * folder and sent with a type chosen by its extension.
 */
import { basename, extname, join } from "node:path";
import { getCardAssetsDir } from "../../store/paths.js";
import { toProjectSlug } from "../../store/projects/project-metas.js";
import { type Answer, SANDBOXED, sendNotFound } from "../exchange.js";
import { findFileIn, sendFile } from "../send-file.js";

/**
 * Other extensions, such as `.svg`, are sent as `application/octet-stream`.
 */
const PICTURES: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
};

/** Sends a file that is attached to a card. */
export const answerCardAsset: Answer = async ({ query, response }) => {
  const slug = query.get("slug") ?? "";
  const cardId = query.get("cardId") ?? "";
  // Drops any folders, so `../../a.png` becomes `a.png`.
  const name = basename(query.get("name") ?? "");
  if (!isSegment(slug) || !isSegment(cardId) || !name) {
    sendNotFound(response);
    return;
  }
  const folder = getCardAssetsDir(await toProjectSlug(slug), cardId);
  const found = await findFileIn(folder, join(folder, name));
  if (typeof found === "string") {
    sendNotFound(response);
    return;
  }
  const type = PICTURES[extname(name).toLowerCase()] ?? "application/octet-stream";
  await sendFile(response, found.file, { ...SANDBOXED, "content-type": type });
};

/**
 * Dots are fine within a name, but `.` or `..` alone would lead the path to another folder.
 */
function isSegment(text: string): boolean {
  return /^[A-Za-z0-9._-]+$/.test(text) && text !== "." && text !== "..";
}
