/** What a request to Google may be given by its caller; each has a default. */
export interface GoogleOptions {
  fetch?: typeof fetch;
  signal?: AbortSignal;
}

export interface GmailOptions extends GoogleOptions {
  getToken?: () => Promise<string>;
  /** The waits between tries. */
  sleep?: (ms: number) => Promise<void>;
}

export interface DriveOptions extends GoogleOptions {
  token: string;
}

export interface MailHeader {
  name: string;
  value: string;
}

/** A part of a mail as Gmail gives it. */
export interface MailPart {
  mimeType?: string;
  filename?: string;
  headers?: MailHeader[];
  /** `data` is base64url. */
  body?: { data?: string; attachmentId?: string; size?: number };
  parts?: MailPart[];
}

export interface Mail {
  id: string;
  threadId: string;
  /** Milliseconds since the epoch, as a text. */
  internalDate?: string;
  sizeEstimate?: number;
  labelIds?: string[];
  snippet?: string;
  payload?: MailPart;
}

export interface MailThread {
  id: string;
  messages: Mail[];
}

export interface DriveFileMeta {
  id: string;
  name: string;
  mimeType: string;
  /** ISO 8601. */
  modifiedTime: string;
  webViewLink?: string;
}

/**
 * Mail and files of the connected Google account. A refusal is an error with its `status`, and with `rateLimited` when
 * Google asks for patience; silence is a `ServiceUnreachableError`.
 */
export interface GoogleServices {
  /** For Gmail and Drive alike. Throws "Gmail is not connected." without an account. */
  getGmailAccessToken(options?: GoogleOptions): Promise<string>;
  /** Null without an account; `invalid` when Google has refused it. */
  readCredentials(): Promise<{ scopes: string[]; email?: string; invalid?: boolean } | null>;
  /** A whole mail in the form that `createGmailDraft` takes. */
  composeMimeMessage(message: {
    /** All recipients as one text; blank for a draft without any. */
    to: string;
    subject: string;
    /** Plain text. */
    body: string;
    bodyHtml?: string;
    inReplyTo?: string;
    references?: string;
    attachments?: readonly { filename: string; contentType: string; bytes: Uint8Array }[];
  }): string;
  createGmailDraft(
    raw: string,
    threadId?: string,
    options?: GmailOptions,
  ): Promise<{ draftId: string; messageId?: string }>;
  listGmailMessages(
    search: { query: string; maxResults: number; pageToken?: string; labelIds?: readonly string[] },
    options?: GmailOptions,
  ): Promise<{ ids: string[]; nextPageToken?: string }>;
  /** Fails unless Google answers for each id. */
  getMessagesMetadata(
    ids: readonly string[],
    options?: GmailOptions,
    headers?: readonly string[],
  ): Promise<Mail[]>;
  getGmailMessage(id: string, options?: GmailOptions): Promise<Mail>;
  getGmailThread(id: string, options?: GmailOptions): Promise<MailThread>;
  /** Empty when there is no such header. */
  headerValue(headers: readonly MailHeader[] | undefined, name: string): string;
  messageBodyText(payload: MailPart | undefined): Promise<string>;
  searchDriveFiles(query: string, options: DriveOptions): Promise<DriveFileMeta[]>;
  getDriveFileMeta(id: string, options: DriveOptions): Promise<DriveFileMeta>;
  exportDriveFileText(id: string, options: DriveOptions & { mimeType?: string }): Promise<string>;
  /** Fails for more than 15 MiB. */
  downloadDriveFile(
    file: Pick<DriveFileMeta, "id" | "name" | "mimeType">,
    options: DriveOptions,
  ): Promise<{ name: string; mimeType: string; bytes: Uint8Array }>;
}
