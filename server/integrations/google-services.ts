import type { GoogleServices } from "../agents/google-services.js";
import {
  downloadDriveFile,
  exportDriveFileText,
  getDriveFileMeta,
  searchDriveFiles,
} from "./drive/drive-files.js";
import { getMessagesMetadata } from "./gmail/gmail-batch.js";
import { createGmailDraft } from "./gmail/gmail-drafts.js";
import { getGmailMessage, getGmailThread, listGmailMessages } from "./gmail/gmail-messages.js";
import { headerValue, messageBodyText } from "./gmail/mail-text.js";
import { readCredentials } from "./mail/google-credentials.js";
import { getGmailAccessToken } from "./mail/google-token.js";
import { composeMimeMessage } from "./mail/mime-message.js";

/** Gmail and Drive of the connected account, for parts of the server that must not import from this folder. */
export const googleServices: GoogleServices = {
  getGmailAccessToken,
  readCredentials,
  composeMimeMessage,
  createGmailDraft,
  listGmailMessages,
  getMessagesMetadata,
  getGmailMessage,
  getGmailThread,
  headerValue,
  messageBodyText,
  searchDriveFiles,
  getDriveFileMeta,
  exportDriveFileText,
  downloadDriveFile,
};
