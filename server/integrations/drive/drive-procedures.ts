/*
 * Lets the user list a Drive folder, fetch a picture from it or copy a file to the design uploads.
 * Each request to Drive first gets a token from `driveAccessToken`, which relies on the same
 * Google sign-in as Gmail, and then goes to the functions of `drive-files`. Callers see failures
 * of these calls as `RpcError`, whose code separates wrong input and a sign-in that the user has
 * to repair from other errors.
 */
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { GoogleAuthError } from "../mail/google-auth-error.js";
import { hasDriveScope, readCredentials } from "../mail/google-credentials.js";
import { getGmailAccessToken } from "../mail/google-token.js";
import { type DriveFile, downloadDriveFile, listDriveFolder } from "./drive-files.js";

type FileRecord = Pick<DriveFile, "id" | "name" | "mimeType">;

/** Returns the folder's id from its address in Drive, or the id itself if that was given. Null for anything else. */
export function parseDriveFolderId(text: string): string | null {
  const given = text.trim();
  // An address can't match here, because ":" and "/" aren't in the pattern, so it goes on to the
  // URL check.
  if (/^[\w-]{10,}$/.test(given)) return given;
  const address = URL.canParse(given) ? new URL(given) : null;
  // If the text is no URL, `address` is null and its protocol undefined, so this returns too and
  // the next line can rely on an address.
  if (address?.protocol !== "https:" || address.host !== "drive.google.com") return null;
  // The account part is optional: "/drive/u/1/folders/abc" and "/drive/folders/abc" both give
  // "abc". A query doesn't matter, because it isn't part of `pathname`.
  return /^\/drive\/(?:u\/\d+\/)?folders\/([\w-]+)\/?$/.exec(address.pathname)?.[1] ?? null;
}

/** Lists the pictures and documents in a folder. */
export async function listFolder({
  url,
}: {
  url: string;
}): Promise<{ folderId: string; files: DriveFile[] }> {
  const folderId = parseDriveFolderId(url);
  if (!folderId) {
    throw new RpcError(
      "BAD_REQUEST",
      "That is not a Drive folder address. Open the folder in Drive and copy the address bar.",
    );
  }
  const token = await driveAccessToken();
  return { folderId, files: await listDriveFolder(folderId, { token }).catch(failed) };
}

/** Returns a picture as a data URL. */
export async function fetchImage(file: FileRecord): Promise<{ name: string; dataUrl: string }> {
  // Refuses other types before a token is read or anything is downloaded.
  if (!file.mimeType.startsWith("image/")) throw new RpcError("BAD_REQUEST", "not a picture");
  const { name, mimeType, bytes } = await download(file);
  return { name, dataUrl: `data:${mimeType};base64,${Buffer.from(bytes).toString("base64")}` };
}

/** Copies a file to the uploads for designs. */
export async function copyToUploads(
  { designs }: Pick<AgentsContext, "designs">,
  file: FileRecord,
): Promise<{ uploadId: string; filename: string }> {
  const { name, bytes } = await download(file);
  return designs.storeDesignUpload(name, bytes).catch(failed);
}

async function download(file: FileRecord) {
  const token = await driveAccessToken();
  return downloadDriveFile(file, { token }).catch(failed);
}

/**
 * The return type `never` lets `.catch(failed)` keep the result type of the promise it is attached
 * to.
 */
function failed(error: unknown): never {
  throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
}

async function driveAccessToken(): Promise<string> {
  const credentials = await readCredentials();
  if (!credentials) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Google is not connected. Connect Gmail in Settings → Connections → Integrations.",
    );
  }
  if (!hasDriveScope(credentials)) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "This Google sign-in has no Drive access. In Settings → Connections → Integrations, press Options beside Gmail, then Reconnect to add Drive.",
    );
  }
  try {
    return await getGmailAccessToken();
  } catch (error) {
    // Only a sign-in that has to be renewed is reported as a precondition that the user can meet.
    // Other token errors count as internal.
    const isLapsed = error instanceof GoogleAuthError && error.code === "reauth-required";
    throw new RpcError(isLapsed ? "PRECONDITION_FAILED" : "INTERNAL_SERVER_ERROR", errorMessage(error));
  }
}
