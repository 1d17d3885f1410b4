/*
 * Answers requests to a mail API from a mailbox in memory. A request is first charged in units,
 * then compared with the routes one after another, and the first match answers it. Batches take a
 * separate path that charges for each part. Changes to labels and drafts are written into the
 * given mailbox, so later answers and history ids reflect them.
 */
import { createHash } from "node:crypto";
import { type CloudReply, type CloudRequest, matchRoute } from "./cloud-http.js";
import type { Drafts } from "./google-drafts.js";
import { type GoogleUnits, HEAD_PRICES } from "./google-units.js";

export interface MailFile {
  filename: string;
  mimeType: string;
  content: Uint8Array;
  /** The content id of an image that is shown inside the mail. */
  cid?: string;
}

export interface MailMessage {
  id: string;
  threadId: string;
  /** Milliseconds since the epoch. */
  at: number;
  /**
   * The search reads `From`, `To` and `Cc` in exactly this spelling.
   */
  headers: Record<string, string>;
  body: string;
  /** The body's type. Defaults to plain text. */
  mimeType?: string;
  labels?: string[];
  /**
   * A file's position in this list is its attachment id, so a new order changes the ids.
   */
  files?: MailFile[];
}

export interface Mailbox {
  emailAddress: string;
  mails: MailMessage[];
  labels: { id: string; name: string }[];
  drafts: Drafts;
  units: GoogleUnits;
  /** How many ids one page of a response has. */
  pageSize: number;
}

const BASE = "/gmail/v1/users/me" as const;

/**
 * Returns undefined if no route matches or the thread has no mails, which leaves the reply to the
 * caller.
 */
export function answerMail(box: Mailbox, request: CloudRequest): CloudReply | undefined {
  // Turns `GET labels` into `GET /gmail/v1/users/me/labels`. A match gives the parts of the path
  // that the stars stand for.
  const on = (route: `${string} ${string}`) => {
    const [method = "", path = ""] = route.split(" ");
    return matchRoute(`${method} ${BASE}/${path}`, request);
  };
  // Must come before the charge below, because `answerBatch` takes units for each part itself.
  if (request.path === "/batch/gmail/v1") return answerBatch(box, String(request.body));
  if (!box.units.takeFor(request)) return TOO_MANY;
  if (on("GET profile")) return { json: { emailAddress: box.emailAddress } };
  if (on("GET labels")) return { json: { labels: box.labels } };
  if (on("POST labels")) {
    // With three labels in the box, the new one gets `Label_3`. Nothing here removes labels, so
    // the number keeps growing.
    const label = { id: `Label_${box.labels.length}`, name: textOf(request.body, "name") };
    box.labels.push(label);
    return { json: label };
  }
  // Counts the unread mails of the whole box, whichever label is named. Two unread mails of one
  // thread count as two messages but one thread.
  if (on("GET labels/*")) {
    const unread = box.mails.filter(({ labels }) => labels?.includes("UNREAD"));
    const threadsUnread = new Set(unread.map(({ threadId }) => threadId)).size;
    return { json: { threadsUnread, messagesUnread: unread.length } };
  }
  const ofDraft = answerDrafts(box, request);
  if (ofDraft) return ofDraft;
  if (on("GET threads")) {
    const found = box.mails.filter((mail) => isFound(box, mail, request.query));
    // The set keeps the first place of each id, so threads are ordered by their newest mail that
    // was found. With thread A at 1 and 5 and B at 3, the result is A, B.
    const ids = new Set(found.toSorted((a, b) => b.at - a.at).map(({ threadId }) => threadId));
    const { rows, nextPageToken } = page([...ids], request, box.pageSize);
    return { json: { threads: rows.map((id) => ({ id, historyId: historyOf(box, id) })), nextPageToken } };
  }
  if (on("GET messages")) {
    // Unlike threads, messages keep the order of the mailbox.
    const found = page(
      box.mails.filter((mail) => isFound(box, mail, request.query)),
      request,
      box.pageSize,
    );
    const { rows, nextPageToken } = found;
    return { json: { messages: rows.map(({ id }) => ({ id })), nextPageToken } };
  }
  // The longer route yields two values and the shorter one, so an undefined `attachmentId` means
  // that the message itself is wanted.
  const [messageId, attachmentId] = on("GET messages/*/attachments/*") ?? on("GET messages/*") ?? [];
  const message = box.mails.find(({ id }) => id === messageId);
  if (message && attachmentId === undefined) return { json: mailOf(message) };
  // `file2` becomes index 2. Without an attachment id the index is NaN, which finds no file.
  const file = message?.files?.[Number(attachmentId?.slice("file".length))];
  if (file) {
    const data = Buffer.from(file.content).toString("base64url");
    return { text: `{\n  "size": ${file.content.length},\n  "data": "${data}"\n}\n` };
  }
  const [threadId] = on("GET threads/*") ?? on("POST threads/*/modify") ?? [];
  const thread = box.mails.filter((mail) => mail.threadId === threadId);
  if (thread.length === 0) return undefined;
  if (request.method === "POST") {
    const [add, remove] = ["addLabelIds", "removeLabelIds"].map((key) => listOf(request.body, key));
    for (const mail of thread) {
      // Removal comes after adding, so an id in both lists ends up absent. Assigning a new array
      // leaves alone any list that several mails share.
      mail.labels = [...(mail.labels ?? []), ...(add ?? [])].filter((id) => !remove?.includes(id));
    }
    return { json: { id: threadId } };
  }
  return { json: { id: threadId, messages: messagesOf(box, threadId) } };
}

const TOO_MANY = {
  status: 429,
  json: { error: { message: "Too many units", status: "RESOURCE_EXHAUSTED" } },
};

function answerDrafts({ drafts }: Mailbox, request: CloudRequest): CloudReply | undefined {
  const [id] = matchRoute(`* ${BASE}/drafts/*`, request) ?? [];
  if (id === undefined && !matchRoute(`POST ${BASE}/drafts`, request)) return undefined;
  if (id !== undefined && !drafts.has(id)) return { status: 404, json: { error: { message: "Not found" } } };
  const message: unknown = Reflect.get(Object(request.body), "message");
  // A function, so that the body is decoded just for a new or changed draft. Other requests
  // needn't have a message.
  const raw = () => Buffer.from(textOf(message, "raw"), "base64url").toString();
  if (id === undefined) {
    const threadId: unknown = Reflect.get(Object(message), "threadId");
    const made = drafts.create(raw(), typeof threadId === "string" ? threadId : undefined);
    return { json: { id: made, message: { id: drafts.placeOf(made).messageId } } };
  }
  if (request.method === "PUT") drafts.edit(id, raw());
  // Read after the edit, because each edit gives the draft a new message id.
  const { messageId } = drafts.placeOf(id);
  return { json: { id, message: drafts.messages().find((each) => each.id === messageId) } };
}

/** Returns the messages of a thread, including drafts. */
function messagesOf({ mails, drafts }: Mailbox, threadId: string | undefined) {
  return [
    ...mails.filter((mail) => mail.threadId === threadId).map(mailOf),
    ...(threadId === undefined ? [] : drafts.messages(threadId)),
  ];
}

/** Returns a number that changes with every change to the thread. */
function historyOf(box: Mailbox, threadId: string): string {
  // Covers labels and drafts too, since both are part of the messages. Six bytes of the hash stay
  // below 2^48, which a JavaScript number holds exactly.
  const content = createHash("sha256").update(JSON.stringify(messagesOf(box, threadId)));
  return String(content.digest().readUIntBE(0, 6));
}

function textOf(body: unknown, key: string): string {
  // A missing body or key gives the text "undefined" and not an error.
  return String(Reflect.get(Object(body), key));
}

function listOf(body: unknown, key: string): string[] {
  const value: unknown = Reflect.get(Object(body), key);
  return Array.isArray(value) ? value.map(String) : [];
}

/**
 * The token is the index of the next row. Five rows with a size of 2 give the tokens "2" and "4",
 * then none. `maxResults` can make a page smaller but not larger. The list must stay the same
 * between requests, or rows are skipped or repeated.
 */
export function page<T>(all: readonly T[], { query }: CloudRequest, size: number) {
  const start = Number(query.pageToken ?? 0);
  const end = start + Math.min(size, Number(query.maxResults ?? size));
  return { rows: all.slice(start, end), ...(end < all.length && { nextPageToken: String(end) }) };
}

/** Supports only the part of Gmail's query language that the program uses. */
function isFound(box: Mailbox, mail: MailMessage, { q = "", labelIds }: Record<string, string>): boolean {
  const { at, headers, labels = [] } = mail;
  // The query has seconds and `at` has milliseconds, so `after:1700` excludes mails before
  // 1,700,000.
  if (at < Number(/after:(\d+)/.exec(q)?.[1] ?? 0) * 1_000) return false;
  if (labelIds !== undefined && !labels.includes(labelIds)) return false;
  if (/\bin:inbox/.test(q) && !labels.includes("INBOX")) return false;
  if (/\bin:sent/.test(q) && !labels.includes("SENT")) return false;
  if (/\b(?:in|is):unread/.test(q) && !labels.includes("UNREAD")) return false;
  const hidden = /-label:"([^"]+)"/.exec(q)?.[1];
  // The query names the label, but mails hold label ids. An unknown name hides nothing.
  const hiddenId = box.labels.find(({ name }) => name === hidden)?.id;
  if (hiddenId && labels.includes(hiddenId)) return false;
  const people = `${headers.From} ${headers.To} ${headers.Cc}`.toLowerCase();
  // Takes the first word after each `from:`, and one match is enough. A word without "@" counts as
  // a domain, so `shop.example` doesn't match `myshop.example`. It must be in lower case, like
  // `people`.
  const senders = [...q.matchAll(/from:\(?([^\s)]+)/g)].map(([, sender = ""]) => sender);
  return (
    senders.length === 0 ||
    senders.some((sender) => people.includes(sender.includes("@") ? sender : `@${sender}`))
  );
}

/**
 * Files turn the mail into a multipart one whose first part is the body. They appear with id and
 * size, and their content has to be requested separately.
 */
function mailOf({
  id,
  threadId,
  at,
  headers,
  body,
  mimeType = "text/plain",
  labels,
  files = [],
}: MailMessage) {
  const head = Object.entries(headers).map(([name, value]) => ({ name, value }));
  const text = { mimeType, body: { data: Buffer.from(body).toString("base64url") } };
  const parts = files.map(({ filename, mimeType, content, cid }, index) => ({
    filename,
    mimeType,
    headers: cid ? [{ name: "Content-ID", value: `<${cid}>` }] : [],
    body: { attachmentId: `file${index}`, size: content.length },
  }));
  return {
    id,
    threadId,
    labelIds: labels,
    snippet: body.slice(0, 100),
    internalDate: String(at),
    sizeEstimate: body.length + 1_000,
    payload:
      parts.length > 0
        ? { mimeType: "multipart/mixed", headers: head, parts: [text, ...parts] }
        : { ...text, headers: head },
  };
}

function answerBatch(box: Mailbox, body: string): CloudReply {
  // Finds the request line of each part. An id must be followed by "?", so a line without a query
  // is passed over.
  const wanted = [...body.matchAll(/^GET \S+\/(messages|threads)\/([^?]+)\?/gm)];
  // Gmail returns the parts in any order.
  const parts = wanted.reverse().map(([, kind, id = ""]) => {
    const isThread = kind === "threads";
    const found = isThread ? messagesOf(box, id) : box.mails.filter((mail) => mail.id === id).map(mailOf);
    // Runs in the reversed order, so ids at the end of the request are paid for first.
    const isGranted = box.units.take(isThread ? HEAD_PRICES.threads : HEAD_PRICES.messages);
    const status = !isGranted ? "429 Too Many Requests" : found.length > 0 ? "200 OK" : "404 Not Found";
    // Drops bodies and files, and keeps the headers and the fields outside the payload.
    const heads = found.map(({ payload, ...mail }) => ({ ...mail, payload: { headers: payload.headers } }));
    const json = kind === "threads" ? { id, messages: heads } : (heads[0] ?? {});
    return `--parts\r\nContent-ID: <response-${id}>\r\n\r\nHTTP/1.1 ${status}\r\n\r\n${JSON.stringify(json)}\r\n`;
  });
  return {
    text: `${parts.join("")}--parts--`,
    headers: { "content-type": "multipart/mixed; boundary=parts" },
  };
}
