/*
 * Saves the attachments of all messages in a Gmail thread to one folder of the project. It reads
 * the thread, gives each attachment a free file name and streams its bytes to disk one after
 * another. A failed file adds a line to `errors` and the rest go on, whereas an unreadable thread
 * ends the download with a single error.
 */
import { join } from "node:path";
import { errorMessage, log } from "../../lib/log.js";
import { ensureDir } from "../../store/json-file.js";
import { getDataDir, getEmailAttachmentsDir } from "../../store/paths.js";
import { attachmentFileName, takeFreeName, writeWholeFile } from "./attachment-files.js";
import { readGmailAttachment } from "./gmail-attachments.js";
import { toGmailRpcError } from "./gmail-errors.js";
import { getGmailThread } from "./gmail-messages.js";
import { attachmentParts } from "./mail-text.js";

export interface DownloadedAttachments {
  /** Always false, because the download uses the connected account's sign-in. */
  loginRequired: boolean;
  profileDir: string;
  downloadedPaths: string[];
  /** Missing if the thread couldn't be read. */
  targetDir?: string;
  errors: string[];
}

interface DownloadInput {
  slug: string;
  threadId: string;
  /** The attachments that the page shows. */
  expected: readonly { filename?: string | undefined }[];
}

/**
 * Saves a thread's attachments in the project's data folder. `errors` has a line for each one that couldn't be
 * downloaded.
 */
export async function downloadAttachments({
  slug,
  threadId,
  expected,
}: DownloadInput): Promise<DownloadedAttachments> {
  const answer = { loginRequired: false, profileDir: join(getDataDir(), "chrome-gmail-profile") };
  const targetDir = getEmailAttachmentsDir(slug, threadId);
  const downloadedPaths: string[] = [];
  const errors: string[] = [];
  try {
    const { messages } = await getGmailThread(threadId);
    await ensureDir(targetDir);
    // Both sets cover the whole thread. `taken` holds the file names in use, so a second "a.png"
    // becomes "a-2.png" even in another message. `seen` holds the names as the mails give them, to
    // compare with `expected`.
    const taken = new Set<string>();
    const seen = new Set<string>();
    for (const { id, payload } of messages) {
      for (const { filename = "", body } of attachmentParts(payload)) {
        // Noted before the download, so a file that fails gets its own error and not a second line
        // saying that no bytes came.
        seen.add(filename);
        const name = takeFreeName(attachmentFileName(filename), taken);
        try {
          const path = await writeWholeFile(targetDir, name, async (write) => {
            // An attachment with an id needs a request of its own. Otherwise its bytes are in the
            // message itself, and without any data the file is empty.
            if (body?.attachmentId) await readGmailAttachment(id, body.attachmentId, write);
            else await write(Buffer.from(body?.data ?? "", "base64url"));
          });
          downloadedPaths.push(path);
        } catch (error) {
          errors.push(`${name}: ${errorMessage(error)}`);
        }
      }
    }
    for (const { filename } of expected) {
      if (filename && !seen.has(filename)) errors.push(`${filename}: no bytes returned`);
    }
  } catch (error) {
    return { ...answer, downloadedPaths, errors: [toGmailRpcError(error).message] };
  }
  log(
    "gmail.downloadAttachments",
    `threadId=${threadId} downloaded=${downloadedPaths.length} errors=${errors.length}`,
  );
  return { ...answer, downloadedPaths, targetDir, errors };
}
