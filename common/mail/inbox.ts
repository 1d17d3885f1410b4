/** What we know about a thread from its messages alone. */
export interface ThreadSummary {
  threadId: string;
  /** The id of the last message that isn't a draft. If there are only drafts, the id of the last draft. */
  messageId: string;
  latestMessageId: string;
  from: string;
  /** The addresses that a reply would go to. */
  answerTo: string;
  subject: string;
  snippet: string;
  /** Gmail's label ids. */
  labels: string[];
  /** ISO 8601. */
  receivedAt?: string;
  /** Doesn't count drafts. */
  messageCount: number;
  /** Names, in the order in which they first wrote. "me" is the account's owner. */
  participants: string[];
  participantEmails: string[];
  unread: boolean;
  lastFromMe: boolean;
  hasDraft: boolean;
  /** The message ids of the thread's drafts. */
  draftMessageIds?: string[];
}

export interface ThreadProject {
  id: string;
  slug: string;
  name: string;
  /** Why the thread counts as this project's. */
  reason: string;
  /**
   * Whether everybody who would get a reply is saved as a client of the project. Only then may a reply use what the
   * team knows about the client.
   */
  knowsRecipients: boolean;
}

/** A thread as a row of the inbox. */
export interface InboxThread extends ThreadSummary {
  project: ThreadProject | null;
  /** The slug of the project that the thread probably belongs to, if it isn't assigned to one. */
  suggestedSlug: string | null;
}

/** What has been done with a thread. */
export interface TriageEntry {
  /** The slug of the project that the user has assigned the thread to. */
  project?: string | undefined;
  /** The card that was created from the thread. */
  card?: { slug: string; cardId: string; title: string };
  /** Whether the user created the card by hand. */
  converted?: boolean;
  /** A draft that a bulk run wrote and that nobody has read yet, as it was when the run saved it. */
  draft?:
    | {
        draftId: string;
        bodyHash: string;
        /** Gmail changes this id whenever the draft changes. Older entries don't have it. */
        messageId?: string;
      }
    | undefined;
  /** Drafts that a user has read and saved, as they were at that time, with the newest one last. */
  answers?: SavedAnswer[];
}

export interface SavedAnswer {
  draftId: string;
  messageId?: string | undefined;
}

export interface InboxPage {
  threads: InboxThread[];
  /** Absent on the last page. */
  nextPageToken?: string | undefined;
  /** What has been done with the threads, by thread id. Includes threads that aren't on this page. */
  triage: Record<string, TriageEntry>;
}

/** A picture that is shown inside an e-mail. */
export interface InlineImage {
  /** The picture's id in the e-mail's HTML. */
  cid: string;
  mimeType: string;
  /** Empty if the picture has no name. */
  filename: string;
  attachmentId?: string;
  size: number;
}

export interface MailAttachment {
  filename: string;
  mimeType: string;
  size: number;
  attachmentId: string;
}

export interface MailBody {
  /** Plain text. */
  body: string;
  html: string | null;
  inlineImages: InlineImage[];
  /** Doesn't include the pictures that the HTML shows. */
  attachments: MailAttachment[];
}

export interface Contact {
  email: string;
  name: string | null;
  /** How often the address appears in the user's recent e-mails. */
  count: number;
}

export interface TaskInference {
  type: "task" | "reply" | "custom";
  /** What a card for the thread should do, on one line. */
  task: string;
  messageCount: number;
}

export interface MarkReadResult {
  marked: number;
  failed: { threadId: string; error: string }[];
}
