import { join } from "node:path";
import type { SourceEmail } from "../../../common/records/board.js";
import { RpcError } from "../../lib/rpc-error.js";
import { getDataDir } from "../../store/paths.js";

const NOT_CONNECTED = "Gmail is not connected.";

export type EmailActionType = "reply" | "task";

export interface GmailMessage {
  messageId: string;
  threadId: string;
  from: string;
  subject: string;
  snippet: string;
  /** Plain text. */
  body: string;
  receivedAt?: string;
  attachments?: { filename: string; mimeType: string; size: number; attachmentId: string }[];
  actionType?: EmailActionType;
  actionDescription?: string;
}

/** A card as a mail suggests it. */
export interface EmailCardDraft {
  title: string;
  prompt: string;
  actionType: EmailActionType;
  actionDescription: string;
  sourceEmail: SourceEmail;
}

export interface UnreadMail {
  count: number;
  drafts: { email: GmailMessage; draft: EmailCardDraft }[];
  importedAt: string;
}

export interface DownloadedAttachments {
  /** The user has to sign in to Gmail in the browser with this profile first. */
  loginRequired: boolean;
  profileDir: string;
  downloadedPaths: string[];
  /** Present when something was saved. */
  targetDir?: string;
  errors: string[];
}

export async function fetchUnread(): Promise<UnreadMail> {
  throw new RpcError("UNAUTHORIZED", NOT_CONNECTED);
}

export async function fetchThreadBody(): Promise<{
  from: string;
  subject: string;
  body: string;
  error?: string;
}> {
  return { from: "", subject: "", body: "", error: "Could not read the email." };
}

/** Marks threads whose cards were made, so that they are not offered again. */
export async function labelImported(): Promise<{
  labelId: string | null;
  labeled: number;
  errors: string[];
}> {
  const error = `Could not resolve the "Plenara/Imported" label: ${NOT_CONNECTED}`;
  return { labelId: null, labeled: 0, errors: [error] };
}

export async function downloadAttachments(): Promise<DownloadedAttachments> {
  const profileDir = join(getDataDir(), "chrome-gmail-profile");
  return { loginRequired: true, profileDir, downloadedPaths: [], errors: [] };
}
