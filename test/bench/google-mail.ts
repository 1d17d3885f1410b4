import { type CloudReply, type CloudRequest, matchRoute } from "./cloud-http.js";

export interface MailFile {
  filename: string;
  mimeType: string;
  content: Uint8Array;
  /** Of a picture that stands inside the mail. */
  cid?: string;
}

export interface MailMessage {
  id: string;
  threadId: string;
  /** Milliseconds since the epoch. */
  at: number;
  headers: Record<string, string>;
  body: string;
  /** Of the body. Default: plain text. */
  mimeType?: string;
  labels?: string[];
  files?: MailFile[];
}

export interface Mailbox {
  emailAddress: string;
  mails: MailMessage[];
  labels: { id: string; name: string }[];
  /** By their ids: the message as it was sent here, decoded. */
  drafts: Map<string, string>;
  /** Ids on one page of an answer. */
  pageSize: number;
}

const BASE = "/gmail/v1/users/me" as const;

export function answerMail(box: Mailbox, request: CloudRequest): CloudReply | undefined {
  const on = (route: `${string} ${string}`) => {
    const [method = "", path = ""] = route.split(" ");
    return matchRoute(`${method} ${BASE}/${path}`, request);
  };
  if (request.path === "/batch/gmail/v1") return answerBatch(box, String(request.body));
  if (on("GET profile")) return { json: { emailAddress: box.emailAddress } };
  if (on("GET labels")) return { json: { labels: box.labels } };
  if (on("POST labels")) {
    const label = { id: `Label_${box.labels.length}`, name: textOf(request.body, "name") };
    box.labels.push(label);
    return { json: label };
  }
  if (on("GET labels/*")) {
    const unread = box.mails.filter(({ labels }) => labels?.includes("UNREAD"));
    const threadsUnread = new Set(unread.map(({ threadId }) => threadId)).size;
    return { json: { threadsUnread, messagesUnread: unread.length } };
  }
  if (on("POST drafts")) {
    const id = `draft-${box.drafts.size + 1}`;
    const raw = textOf(Reflect.get(Object(request.body), "message"), "raw");
    box.drafts.set(id, Buffer.from(raw, "base64url").toString());
    return { json: { id, message: { id: `message-of-${id}` } } };
  }
  if (on("GET messages")) {
    const found = page(
      box.mails.filter((mail) => isFound(box, mail, request.query)),
      request,
      box.pageSize,
    );
    const { rows, nextPageToken } = found;
    return { json: { messages: rows.map(({ id }) => ({ id })), nextPageToken } };
  }
  const [messageId, attachmentId] = on("GET messages/*/attachments/*") ?? on("GET messages/*") ?? [];
  const message = box.mails.find(({ id }) => id === messageId);
  if (message && attachmentId === undefined) return { json: mailOf(message) };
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
      mail.labels = [...(mail.labels ?? []), ...(add ?? [])].filter((id) => !remove?.includes(id));
    }
    return { json: { id: threadId } };
  }
  return { json: { id: threadId, messages: thread.map(mailOf) } };
}

function textOf(body: unknown, key: string): string {
  return String(Reflect.get(Object(body), key));
}

function listOf(body: unknown, key: string): string[] {
  const value: unknown = Reflect.get(Object(body), key);
  return Array.isArray(value) ? value.map(String) : [];
}

export function page<T>(all: readonly T[], { query }: CloudRequest, size: number) {
  const start = Number(query.pageToken ?? 0);
  const end = start + Math.min(size, Number(query.maxResults ?? size));
  return { rows: all.slice(start, end), ...(end < all.length && { nextPageToken: String(end) }) };
}

/** As much of Gmail's query language as the program uses. */
function isFound(box: Mailbox, mail: MailMessage, { q = "", labelIds }: Record<string, string>): boolean {
  const { at, headers, labels = [] } = mail;
  if (at < Number(/after:(\d+)/.exec(q)?.[1] ?? 0) * 1_000) return false;
  if (labelIds !== undefined && !labels.includes(labelIds)) return false;
  if (/\b(?:in|is):unread/.test(q) && !labels.includes("UNREAD")) return false;
  const hidden = /-label:"([^"]+)"/.exec(q)?.[1];
  const hiddenId = box.labels.find(({ name }) => name === hidden)?.id;
  if (hiddenId && labels.includes(hiddenId)) return false;
  const people = `${headers.From} ${headers.To} ${headers.Cc}`.toLowerCase();
  const senders = [...q.matchAll(/from:\(?([^\s)]+)/g)].map(([, sender = ""]) => sender);
  return (
    senders.length === 0 ||
    senders.some((sender) => people.includes(sender.includes("@") ? sender : `@${sender}`))
  );
}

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

function answerBatch({ mails }: Mailbox, body: string): CloudReply {
  const wanted = [...body.matchAll(/^GET \S+\/(messages|threads)\/([^?]+)\?/gm)];
  // Gmail keeps no order.
  const parts = wanted.reverse().map(([, kind, id = ""]) => {
    const found = mails.filter((mail) => (kind === "threads" ? mail.threadId : mail.id) === id);
    const status = found.length > 0 ? "200 OK" : "404 Not Found";
    const heads = found.map((mail) => ({
      ...mailOf(mail),
      payload: { headers: mailOf(mail).payload.headers },
    }));
    const json = kind === "threads" ? { id, messages: heads } : (heads[0] ?? {});
    return `--parts\r\nContent-ID: <response-${id}>\r\n\r\nHTTP/1.1 ${status}\r\n\r\n${JSON.stringify(json)}\r\n`;
  });
  return {
    text: `${parts.join("")}--parts--`,
    headers: { "content-type": "multipart/mixed; boundary=parts" },
  };
}
