export interface GoogleOptions {
  fetch?: typeof fetch;
  signal?: AbortSignal;
}

export interface GmailOptions extends GoogleOptions {
  getToken?: () => Promise<string>;
  /** Waits between attempts. */
  sleep?: (ms: number) => Promise<void>;
}

export interface DriveOptions extends GoogleOptions {
  token: string;
}

export interface MailHeader {
  name: string;
  value: string;
}

/** A part of a mail, in Gmail's format. */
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
  /** Milliseconds since the epoch, as a string. */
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
 * Mail and files of the connected Google account. If Google refuses a request, the error has its `status`, and
 * `rateLimited` if there were too many requests. If Google doesn't answer, it's a `ServiceUnreachableError`.
 */
export interface GoogleServices {
  /** Returns a token for both Gmail and Drive. Throws "Gmail is not connected." without an account. */
  getGmailAccessToken(options?: GoogleOptions): Promise<string>;
  /** Null if no account is connected. `invalid` if Google has refused the credentials. */
  readCredentials(): Promise<{ scopes: string[]; email?: string; invalid?: boolean } | null>;
  /** Returns a complete mail in the format that `createGmailDraft` takes. */
  composeMimeMessage(message: {
    /** All recipients in one string; blank for a draft without any. */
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
  /**
   * Returns mails with their headers, but without their content. Leaves out deleted mails. Throws if Google doesn't
   * return one of the others.
   */
  getMessagesMetadata(
    ids: readonly string[],
    options?: GmailOptions,
    headers?: readonly string[],
  ): Promise<Mail[]>;
  getGmailMessage(id: string, options?: GmailOptions): Promise<Mail>;
  getGmailThread(id: string, options?: GmailOptions): Promise<MailThread>;
  /** Returns the header's value. Empty if there is no such header. */
  headerValue(headers: readonly MailHeader[] | undefined, name: string): string;
  messageBodyText(payload: MailPart | undefined): Promise<string>;
  searchDriveFiles(query: string, options: DriveOptions): Promise<DriveFileMeta[]>;
  getDriveFileMeta(id: string, options: DriveOptions): Promise<DriveFileMeta>;
  exportDriveFileText(id: string, options: DriveOptions & { mimeType?: string }): Promise<string>;
  /** Throws if the file is larger than 15 MiB. */
  downloadDriveFile(
    file: Pick<DriveFileMeta, "id" | "name" | "mimeType">,
    options: DriveOptions,
  ): Promise<{ name: string; mimeType: string; bytes: Uint8Array }>;
}
