import { RpcError } from "../../lib/rpc-error.js";

export interface DriveFile {
  id: string;
  name: string;
  mimeType: string;
  /** Null where Drive names none. */
  size: number | null;
  kind: "image" | "doc";
}

/** The id in the address of a folder, or the id itself; null for anything else. */
export function parseDriveFolderId(text: string): string | null {
  const given = text.trim();
  if (/^[\w-]{10,}$/.test(given)) return given;
  const address = URL.canParse(given) ? new URL(given) : null;
  if (address?.protocol !== "https:" || address.host !== "drive.google.com") return null;
  return /^\/drive\/(?:u\/\d+\/)?folders\/([\w-]+)\/?$/.exec(address.pathname)?.[1] ?? null;
}

export async function listFolder({
  url,
}: {
  url: string;
}): Promise<{ folderId: string; files: DriveFile[] }> {
  if (!parseDriveFolderId(url)) {
    throw new RpcError(
      "BAD_REQUEST",
      "That is not a Drive folder address. Open the folder in Drive and copy the address bar.",
    );
  }
  throw notConnected();
}

/** A picture as a data address. */
export async function fetchImage({
  mimeType,
}: {
  mimeType: string;
}): Promise<{ name: string; dataUrl: string }> {
  if (!mimeType.startsWith("image/")) throw new RpcError("BAD_REQUEST", "not a picture");
  throw notConnected();
}

/** Copies a file to the uploads for designs. */
export async function copyToUploads(): Promise<{ uploadId: string; filename: string }> {
  throw notConnected();
}

function notConnected(): RpcError {
  return new RpcError(
    "PRECONDITION_FAILED",
    "Google is not connected. Connect Gmail in Settings → Connections → Integrations.",
  );
}
