/*
 * Offers a Gmail account through the MailProvider interface, by calling the Gmail helpers with one
 * shared set of options and reshaping their answers. The account's address is looked up once per
 * provider and passed on wherever thread summaries are built. Reading message bodies, saving
 * drafts and changing labels turn Google's failures into result values, while listing, thread
 * state, attachments and counts reject.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import type { MailBody, ThreadSummary } from "../../../common/mail/inbox.js";
import { outsideLine } from "../../../common/outside/words.js";
import type { AppConfig } from "../../../common/records/config.js";
import { withPeriod } from "../../../common/with-period.js";
import type { GmailOptions, Mail } from "../../agents/google-services.js";
import { errorMessage } from "../../lib/log.js";
import { ServiceUnreachableError, SilenceError } from "../../lib/outside-fetch.js";
import { getGmailAttachment } from "../gmail/gmail-attachments.js";
import { getThreadsMetadata } from "../gmail/gmail-batch.js";
import { createGmailDraft, getGmailDraft, type SavedDraft, updateGmailDraft } from "../gmail/gmail-drafts.js";
import { GmailApiError } from "../gmail/gmail-fetch.js";
import {
  type GmailLabel,
  getGmailLabelCounts,
  listGmailLabels,
  modifyThreadLabels,
} from "../gmail/gmail-labels.js";
import {
  getGmailMessage,
  getGmailProfile,
  getGmailThread,
  listGmailThreadIds,
} from "../gmail/gmail-messages.js";
import {
  filesBesideMail,
  headerValue,
  inlineImageParts,
  messageBodyHtml,
  messageBodyText,
  receivedAtOf,
} from "../gmail/mail-text.js";
import { isDraft, toInboxThread } from "../inbox/inbox-thread.js";
import { threadSummaries } from "../inbox/kept-threads.js";
import { answerRecipients } from "./answer-recipients.js";
import { noteOnCredentials, readCredentials } from "./google-credentials.js";
import { composeMimeMessage, type MessageToCompose } from "./mime-message.js";

/**
 * Optional fields are absent, not empty, if the mail has no such header.
 */
export interface ThreadMessage extends MailBody {
  messageId: string;
  from: string;
  /** The recipients of an answer, as an address list. */
  answerTo: string;
  to: string;
  cc?: string;
  subject: string;
  receivedAt?: string;
  messageIdHeader?: string;
  references?: string;
  labels: string[];
  /** The mail's headers, by their names as written there. If a name repeats, this has its first value. */
  headers: Record<string, string>;
}

/**
 * Only the body is required. rawOf fills in a missing recipient or subject.
 */
export interface DraftInput extends Partial<Omit<MessageToCompose, "body" | "attachments">> {
  body: string;
  /** The thread that the draft belongs to. */
  threadId?: string | undefined;
}

export interface DraftInGmail {
  id: string;
  /** Changes with each change of the draft. */
  messageId?: string;
  to: string;
  body: string;
  bodyHtml: string | null;
}

export interface ThreadSearch {
  /** Defaults to the inbox. */
  query?: string | undefined;
  /**
   * Limits what Gmail lists before `among` is applied. With 50 here and three ids in `among`, at
   * most three threads come back, and one that isn't on this page is left out.
   */
  maxResults: number;
  pageToken?: string | undefined;
  /** If given, only these threads are returned. */
  among?: readonly string[] | undefined;
}

export interface ThreadState extends Pick<ThreadSummary, "lastFromMe" | "latestMessageId"> {
  /**
   * These are ids of messages, not of drafts. They can be compared with the messageId of a
   * DraftInGmail, but getDraft needs the draft's own id.
   */
  draftMessageIds: string[];
}

/**
 * Has no `ok` field, unlike Done, so callers tell it from a saved draft by its `error`.
 */
type Failed = { error: string };
type Done = { ok: true } | { ok: false; error: string };
interface LabelChange {
  add?: readonly string[] | undefined;
  remove?: readonly string[] | undefined;
}

/**
 * A mail account. Methods whose result has an `error` don't throw, because one bad thread must not spoil a whole list.
 */
export interface MailProvider {
  readonly id: "gmail";
  listThreadsPage(search: ThreadSearch): Promise<{ threads: ThreadSummary[]; nextPageToken?: string }>;
  listThreads(search: ThreadSearch): Promise<ThreadSummary[]>;
  accountEmail(): Promise<string>;
  getThreadBody(messageId: string): Promise<MailBody & { error?: string }>;
  /**
   * Returns a thread's messages, and its summary from the same moment. The summary is missing if nothing could be read.
   */
  getThreadMessages(
    threadId: string,
  ): Promise<{ messages: ThreadMessage[]; summary?: ThreadSummary; error?: string }>;
  /** Returns what may have changed since the messages were read. Much cheaper than reading them again. */
  getThreadState(threadId: string): Promise<ThreadState>;
  getAttachmentBytes(messageId: string, attachmentId: string): Promise<Uint8Array>;
  draftReply(draft: DraftInput): Promise<SavedDraft | Failed>;
  /** Returns a draft. Null if the user has sent or deleted it. */
  getDraft(draftId: string): Promise<DraftInGmail | null>;
  updateDraft(draftId: string, draft: DraftInput): Promise<SavedDraft | Failed>;
  setLabels(threadId: string, change: LabelChange): Promise<Done>;
  archive(threadId: string): Promise<Done>;
  listLabels(): Promise<GmailLabel[]>;
  /** Counts threads, not messages. */
  unreadCount(): Promise<number>;
}

/**
 * Any provider setting other than "o365", or none, gives Gmail. For "o365" this throws at once,
 * before a method is called.
 */
export function getMailProvider(config: Pick<AppConfig, "email">, options: GmailOptions = {}): MailProvider {
  if (config.email?.provider !== "o365") return createGmailProvider(options);
  throw new Error(
    "Office 365 mail is not yet available. Switch the email provider to Gmail in Settings → Connections → Integrations.",
  );
}

function createGmailProvider(options: GmailOptions): MailProvider {
  // Holds the promise, not the address, so calls that overlap share one lookup.
  let account: Promise<string> | null = null;

  const provider: MailProvider = {
    id: "gmail",
    async listThreadsPage({ query = "in:inbox", maxResults, pageToken, among }) {
      // Neither request needs the other's result, so they run together, and the page fails if
      // either does. The inner `account` is the address itself and hides the promise of the same
      // name.
      const [account, { threads, nextPageToken }] = await Promise.all([
        provider.accountEmail(),
        listGmailThreadIds({ query, maxResults, pageToken }, options),
      ]);
      // Filters first, so that summaries are made only for wanted threads. The page token is
      // passed on unchanged: a page can be empty here and still have a successor.
      const wanted = among ? threads.filter(({ id }) => among.includes(id)) : threads;
      return { threads: await threadSummaries(account, wanted, options), nextPageToken };
    },
    // Returns one page and drops the token for the next.
    listThreads: async (search) => (await provider.listThreadsPage(search)).threads,
    accountEmail() {
      account ??= addressOfSignIn(options).catch((error) => {
        // Forgets a failed lookup so that the next call tries again. Otherwise one failure would
        // last as long as this provider. Calls already waiting still get the error.
        account = null;
        throw error;
      });
      return account;
    },
    async getThreadBody(messageId) {
      try {
        // The outer await is needed: without it, a failure in bodyOf would bypass the catch below.
        return await bodyOf(await getGmailMessage(messageId, options));
      } catch (error) {
        return { body: "", html: null, inlineImages: [], attachments: [], error: errorMessage(error) };
      }
    },
    async getThreadMessages(threadId) {
      try {
        const messages: ThreadMessage[] = [];
        // The messages can be shown without the account's address, so a failed lookup doesn't stop
        // them. The summary is then built without knowing which address is the user's.
        const [me, thread] = await Promise.all([
          provider.accountEmail().catch(() => ""),
          getGmailThread(threadId, options),
        ]);
        for (const mail of thread.messages) {
          messages.push(await toThreadMessage(mail));
          // A long thread takes a while, so let the server handle other work in between, such as terminals.
          await nextTurn();
        }
        return { messages, summary: toInboxThread(thread, me) };
      } catch (error) {
        // A thread that no longer exists gives an empty list without an error. Callers can so tell
        // it from a thread that couldn't be read.
        const isGone = error instanceof GmailApiError && error.status === 404;
        return isGone ? { messages: [] } : { messages: [], error: errorMessage(error) };
      }
    },
    async getThreadState(threadId) {
      const [me, [thread]] = await Promise.all([
        provider.accountEmail(),
        getThreadsMetadata([threadId], options),
      ]);
      // Here a missing thread is an exception, because ThreadState has no way to express it.
      if (!thread) throw new Error("The thread is gone.");
      const drafts = thread.messages.filter(isDraft);
      const { lastFromMe, latestMessageId } = toInboxThread(thread, me);
      return { lastFromMe, latestMessageId, draftMessageIds: drafts.map(({ id }) => id) };
    },
    getAttachmentBytes: (messageId, attachmentId) => getGmailAttachment(messageId, attachmentId, options),
    // Creating has its own explanation, because repeating a request that did reach Google would
    // leave two drafts.
    draftReply: (draft) => createGmailDraft(rawOf(draft), draft.threadId, options).catch(explainNotCreated),
    async getDraft(draftId) {
      const draft = await getGmailDraft(draftId, options);
      if (!draft) return null;
      const { id, message } = draft;
      return {
        id,
        ...(message && { messageId: message.id }),
        to: headerValue(message?.payload?.headers, "To"),
        body: await messageBodyText(message?.payload),
        bodyHtml: messageBodyHtml(message?.payload),
      };
    },
    // An update names its draft, so repeating it doesn't add another one, and the ordinary
    // explanation is enough.
    updateDraft: (draftId, draft) =>
      updateGmailDraft(draftId, rawOf(draft), draft.threadId, options).catch(explainNotSaved),
    // Both outcomes are mapped to a value, so a refused change resolves with `ok: false`. That
    // also holds for archive, which goes through here.
    setLabels: (threadId, change) =>
      modifyThreadLabels(threadId, change, options).then(
        () => ({ ok: true }),
        (error) => ({ ok: false, error: errorMessage(error) }),
      ),
    // In Gmail, a thread is archived by taking it out of the inbox. Its other labels stay.
    archive: (threadId) => provider.setLabels(threadId, { remove: ["INBOX"] }),
    listLabels: () => listGmailLabels(options),
    unreadCount: async () => (await getGmailLabelCounts("INBOX", options)).threadsUnread,
  };
  return provider;
}

/** Returns the account's address. Asks Google only once per sign-in. */
async function addressOfSignIn(options: GmailOptions): Promise<string> {
  const credentials = await readCredentials();
  // A saved address needs no request, so this works while Google can't be reached.
  if (credentials?.email) return credentials.email;
  const { emailAddress } = await getGmailProfile(options);
  // The note is saved only if the same refresh token is still stored, so a late answer can't put
  // this address on another account. Without a stored account there is nothing to note, but the
  // profile may still be readable, because the options can bring their own token.
  if (credentials) await noteOnCredentials(credentials.refreshToken, { email: emailAddress });
  return emailAddress;
}

/** Explains why a draft wasn't created. If Google didn't answer in time, it may exist after all. */
function explainNotCreated(error: unknown): Failed {
  // Silence means that the request may have been carried out. Other failures, such as a missing
  // network, get the ordinary explanation.
  if (!(error instanceof ServiceUnreachableError && error.cause instanceof SilenceError))
    return explainNotSaved(error);
  return {
    error:
      "Google did not answer, so the draft may be there already. Look in Gmail before you save it again.",
  };
}

function explainNotSaved(error: unknown): Failed {
  const message = errorMessage(error);
  // Only answers from Gmail's API are introduced as such. "Quota exceeded" becomes "Gmail says:
  // Quota exceeded", while a message that already starts with "Gmail " is kept, so that the name
  // isn't repeated.
  if (!(error instanceof GmailApiError)) return { error: message };
  const answer = message.startsWith("Gmail ") ? message : `Gmail says: ${message}`;
  return { error: `The draft was not saved. ${withPeriod(answer)}` };
}

/**
 * The defaults also apply to fields that are explicitly undefined, which DraftInput allows. The
 * thread's id is passed to Gmail separately by the callers.
 */
function rawOf({ to = "", subject = "", ...rest }: DraftInput): string {
  return composeMimeMessage({ ...rest, to, subject });
}

async function bodyOf({ payload }: Mail): Promise<MailBody> {
  // Computed once and used twice, so the list of attached files is worked out against the same
  // HTML that is returned.
  const html = messageBodyHtml(payload);
  return {
    body: await messageBodyText(payload),
    html,
    inlineImages: inlineImageParts(payload),
    attachments: filesBesideMail(payload, html),
  };
}

async function toThreadMessage(mail: Mail): Promise<ThreadMessage> {
  const { id, labelIds = [], payload } = mail;
  const receivedAt = receivedAtOf(mail);
  const header = (name: string) => headerValue(payload?.headers, name);
  const [cc, messageIdHeader, references] = [header("Cc"), header("Message-ID"), header("References")];
  // Spreading an empty string adds nothing, so a mail without "Cc" gets no `cc` field at all. The
  // body's fields come last and would replace fields of the same name.
  return {
    messageId: id,
    from: header("From"),
    answerTo: answerRecipients(mail),
    to: header("To"),
    ...(cc && { cc }),
    subject: header("Subject"),
    ...(receivedAt && { receivedAt }),
    ...(messageIdHeader && { messageIdHeader }),
    ...(references && { references }),
    labels: labelIds,
    // In reverse order, so that the first of several headers with the same name wins.
    headers: Object.fromEntries(
      (payload?.headers ?? []).toReversed().map(({ name, value }) => [name, outsideLine(value)]),
    ),
    ...(await bodyOf(mail)),
  };
}
