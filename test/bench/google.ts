import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import {
  type CloudReply,
  type CloudRequest,
  listenOnLoopback,
  matchRoute,
  type Replacement,
  type Route,
} from "./cloud-http.js";
import { filePlace } from "./place.js";

export const GOOGLE_DOCUMENT = "application/vnd.google-apps.document";
const FOLDER = "application/vnd.google-apps.folder";

interface DriveFile {
  id: string;
  name: string;
  mimeType: string;
  /** ISO 8601. */
  modifiedTime: string;
  parent?: string;
  content?: string | Uint8Array;
  /** Each download ends half-way. */
  breaksOff?: boolean;
}

interface MailMessage {
  id: string;
  threadId: string;
  /** Milliseconds since the epoch. */
  at: number;
  headers: Record<string, string>;
  body: string;
  labels?: string[];
}

/** Google's sign-in, mail and files on the loopback address. */
export interface GoogleAccount {
  url: string;
  /** What makes the program ask here. */
  env: Record<string, string>;
  files: DriveFile[];
  mails: MailMessage[];
  /** Files or ids on one page of an answer. */
  pageSize: number;
  requests: CloudRequest[];
  replace(route: Route, reply: Replacement): () => void;
  /** Lays the account into a data directory, as a sign-in does. */
  connect(dataDir: string): void;
}

export async function openGoogleAccount(): Promise<GoogleAccount> {
  const requests: CloudRequest[] = [];
  const replacements: { route: Route; reply: Replacement; left: number }[] = [];
  const server = await listenOnLoopback(async (request) => {
    requests.push(request);
    const replaced = replacements.findLast(({ route, left }) => left > 0 && matchRoute(route, request));
    if (replaced) {
      replaced.left -= 1;
      return replaced.reply;
    }
    if (request.path === "/token") return { json: { access_token: "google-token", expires_in: 3_600 } };
    if (request.token !== "google-token") return { status: 401, json: { error: { message: "No token" } } };
    return answerDrive(account, request) ?? answerMail(account, request) ?? refusal(404);
  });
  const account: GoogleAccount = {
    url: server.url,
    env: {
      PLENARA_GOOGLE_OAUTH_URL: server.url,
      PLENARA_GMAIL_URL: server.url,
      PLENARA_DRIVE_URL: server.url,
      GOOGLE_OAUTH_CLIENT_ID: "client",
      GOOGLE_OAUTH_CLIENT_SECRET: "secret",
    },
    files: [],
    mails: [],
    pageSize: 100,
    requests,
    replace(route, reply) {
      const entry = { route, reply, left: reply.times ?? Number.POSITIVE_INFINITY };
      replacements.push(entry);
      return () => {
        entry.left = 0;
      };
    },
    connect(dataDir) {
      const path = join(dataDir, "google", "credentials.json");
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, JSON.stringify({ refreshToken: "refresh", scopes: [] }), { mode: 0o600 });
    },
  };
  filePlace().onClose(server.close);
  return account;
}

function refusal(status: number): CloudReply {
  return { status, json: { error: { message: `Refused with ${status}` } } };
}

function page<T>(all: readonly T[], { query }: CloudRequest, size: number) {
  const start = Number(query.pageToken ?? 0);
  const end = start + size;
  return { rows: all.slice(start, end), ...(end < all.length && { nextPageToken: String(end) }) };
}

function answerDrive(account: GoogleAccount, request: CloudRequest): CloudReply | undefined {
  if (matchRoute("GET /drive/v3/files", request)) {
    const found = account.files
      .filter((file) => isFound(file, request.query.q ?? ""))
      .toSorted((a, b) => a.modifiedTime.localeCompare(b.modifiedTime));
    const { rows, nextPageToken } = page(found, request, account.pageSize);
    return { json: { files: rows.map(metaOf), nextPageToken } };
  }
  const [id] =
    matchRoute("GET /drive/v3/files/*", request) ?? matchRoute("GET /drive/v3/files/*/export", request) ?? [];
  if (id === undefined) return undefined;
  const file = account.files.find((each) => each.id === id);
  if (!file) return refusal(404);
  const isContent = request.query.alt === "media" || request.path.endsWith("/export");
  if (!isContent) return { json: metaOf(file) };
  return { bytes: Buffer.from(file.content ?? ""), breaksOff: file.breaksOff };
}

/** As much of Drive's query language as the program uses. */
function isFound(file: DriveFile, query: string): boolean {
  const since = /modifiedTime > '([^']+)'/.exec(query)?.[1] ?? "";
  const parent = /'([^']+)' in parents/.exec(query)?.[1];
  const name = /name contains '([^']+)'/.exec(query)?.[1] ?? "";
  const isFolder = file.mimeType === FOLDER && query.includes(`mimeType = '${FOLDER}'`);
  if (parent !== undefined && parent !== file.parent) return false;
  return file.name.includes(name) && (isFolder || Date.parse(file.modifiedTime) > Date.parse(since));
}

function metaOf({ id, name, mimeType, modifiedTime }: DriveFile) {
  return { id, name, mimeType, modifiedTime, webViewLink: `https://drive.example/${id}` };
}

function answerMail(account: GoogleAccount, request: CloudRequest): CloudReply | undefined {
  const base = "/gmail/v1/users/me" as const;
  if (request.path === "/batch/gmail/v1") return answerBatch(account, String(request.body));
  if (matchRoute(`GET ${base}/messages`, request)) {
    const { q = "", labelIds } = request.query;
    const after = Number(/after:(\d+)/.exec(q)?.[1] ?? 0) * 1_000;
    const domains = [...q.matchAll(/from:(\S+)/g)].map(([, domain = ""]) => domain);
    const found = account.mails.filter(
      ({ at, headers, labels }) =>
        at >= after &&
        (labelIds === undefined || labels?.includes(labelIds)) &&
        domains.some((domain) =>
          `${headers.From} ${headers.To} ${headers.Cc}`.toLowerCase().includes(`@${domain}`),
        ),
    );
    const { rows, nextPageToken } = page(found, request, account.pageSize);
    return { json: { messages: rows.map(({ id }) => ({ id })), nextPageToken } };
  }
  const [messageId] = matchRoute(`GET ${base}/messages/*`, request) ?? [];
  const message = account.mails.find(({ id }) => id === messageId);
  if (message) return { json: mailOf(message) };
  const [threadId] = matchRoute(`GET ${base}/threads/*`, request) ?? [];
  const thread = account.mails.filter((mail) => mail.threadId === threadId);
  return thread.length > 0 ? { json: { id: threadId, messages: thread.map(mailOf) } } : undefined;
}

function mailOf({ id, threadId, at, headers, body, labels }: MailMessage) {
  return {
    id,
    threadId,
    labelIds: labels,
    internalDate: String(at),
    sizeEstimate: body.length + 1_000,
    payload: {
      mimeType: "text/plain",
      headers: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: { data: Buffer.from(body).toString("base64url") },
    },
  };
}

function answerBatch({ mails }: GoogleAccount, body: string): CloudReply {
  const ids = [...body.matchAll(/^GET \S+\/messages\/([^?]+)\?/gm)].map(([, id]) => id);
  const parts = ids.map((id) => {
    const mail = mails.find((each) => each.id === id);
    const status = mail ? "200 OK" : "404 Not Found";
    const json = mail ? { ...mailOf(mail), payload: { headers: mailOf(mail).payload.headers } } : {};
    return `--parts\r\nContent-ID: <response-${id}>\r\n\r\nHTTP/1.1 ${status}\r\n\r\n${JSON.stringify(json)}\r\n`;
  });
  return {
    text: `${parts.join("")}--parts--`,
    headers: { "content-type": "multipart/mixed; boundary=parts" },
  };
}
