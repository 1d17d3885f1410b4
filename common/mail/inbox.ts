/** What a thread's own mails say about it. */
export interface ThreadSummary {
  threadId: string;
  /** Of the last message that is no draft. */
  messageId: string;
  latestMessageId: string;
  from: string;
  /** Who gets an answer, as a list of addresses. */
  answerTo: string;
  subject: string;
  snippet: string;
  /** Gmail's label ids. */
  labels: string[];
  /** ISO 8601. */
  receivedAt?: string;
  /** Without drafts. */
  messageCount: number;
  /** Names, in the order in which they first wrote; "me" is the account's owner. */
  participants: string[];
  participantEmails: string[];
  unread: boolean;
  lastFromMe: boolean;
  hasDraft: boolean;
  /** The messages of its drafts. */
  draftMessageIds?: string[];
}

export interface ThreadProject {
  id: string;
  slug: string;
  name: string;
  /** Why the thread is said to be this project's. */
  reason: string;
  /** Whether all who get an answer are saved there as clients, and may be told what the team knows of them. */
  knowsRecipients: boolean;
}

/** A thread as a row of the inbox. */
export interface InboxThread extends ThreadSummary {
  project: ThreadProject | null;
  /** A guess for a thread without a project. */
  suggestedSlug: string | null;
}

/** What was done with a thread. */
export interface TriageEntry {
  /** The slug of the project that the user has assigned it to. */
  project?: string | undefined;
  /** Made from the thread. */
  card?: { slug: string; cardId: string; title: string };
  /** The user made the card by hand. */
  converted?: boolean;
  /** Written into the thread by a bulk run, as it was then, and seen by nobody yet. */
  draft?:
    | {
        draftId: string;
        bodyHash: string;
        /** Gmail gives a draft another one with each change. Older entries have none. */
        messageId?: string;
      }
    | undefined;
  /** The drafts that somebody has read and saved, as they were then, the newest last. */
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
  /** Of all threads, by their ids. */
  triage: Record<string, TriageEntry>;
}

/** A picture that stands inside a mail. */
export interface InlineImage {
  /** By which the mail's HTML names it. */
  cid: string;
  mimeType: string;
  /** Empty when the sender gave it none. */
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
  /** Without the pictures that the HTML shows. */
  attachments: MailAttachment[];
}

export interface Contact {
  email: string;
  name: string | null;
  /** How often the address turned up. */
  count: number;
}

export interface TaskInference {
  type: "task" | "reply" | "custom";
  /** One line. */
  task: string;
  messageCount: number;
}

export interface MarkReadResult {
  marked: number;
  failed: { threadId: string; error: string }[];
}
