/*
 * Imitates Google on the loopback address, so that a program can sign in, list and download files
 * and use mail without a real account. Each request is logged, then offered to the replacements
 * that a test has registered, then to the sign-in routes, and only with the right access token to
 * Drive and after that to mail. What none of them knows gets a 404. Tests steer all this through
 * the returned account, whose files, tokens and page size are read on each request, so a change
 * counts from the next one.
 */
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
import { Drafts } from "./google-drafts.js";
import { answerMail, type Mailbox, page } from "./google-mail.js";
import { GoogleTokens, LAID_TOKEN } from "./google-tokens.js";
import { GoogleUnits } from "./google-units.js";
import { fileSandbox } from "./sandbox.js";

export const GOOGLE_DOCUMENT = "application/vnd.google-apps.document";
const FOLDER = "application/vnd.google-apps.folder";

interface DriveFile {
  id: string;
  name: string;
  mimeType: string;
  /** ISO 8601. */
  modifiedTime: string;
  parent?: string;
  /** The file is in a shared drive. Google only lists it if the request asks for shared drives. */
  isShared?: boolean;
  content?: string | Uint8Array;
  /** Each download is interrupted halfway. */
  breaksOff?: boolean;
}

/** Google's sign-in, mail and files on the loopback address. */
export interface GoogleAccount extends Mailbox {
  url: string;
  tokens: GoogleTokens;
  /** Environment variables that make the program use this account. */
  env: Record<string, string>;
  files: DriveFile[];
  requests: CloudRequest[];
  replace(route: Route, reply: Replacement): () => void;
  /**
   * Delays the responses of a route. Their content is from the time of the request. Returns the function that ends the
   * delay.
   */
  delay(route: Route, delayMs: number): () => void;
  /** Adds the account to a data directory, as a sign-in does. */
  connect(dataDir: string, scopes?: readonly string[]): void;
}

export async function openGoogleAccount(): Promise<GoogleAccount> {
  const requests: CloudRequest[] = [];
  const replacements: { route: Route; reply: Replacement; left: number }[] = [];
  const delays: { route: Route; delayMs: number }[] = [];
  const server = await listenOnLoopback(async (request) => {
    // If several delays match, the one registered first counts. `answer` may carry its own
    // `delayMs`, which would win because it is spread last.
    const { delayMs } = delays.find(({ route }) => matchRoute(route, request)) ?? {};
    return { delayMs, ...answer(request) };
  });
  const answer = (request: CloudRequest): CloudReply => {
    requests.push(request);
    // The newest replacement with uses left wins. After one for good and then one with `times: 1`
    // on the same route, the first request gets the second reply and later ones get the first
    // reply again.
    const replaced = replacements.findLast(({ route, left }) => left > 0 && matchRoute(route, request));
    if (replaced) {
      replaced.left -= 1;
      return replaced.reply;
    }
    const ofTokens = account.tokens.answer(request);
    if (ofTokens) return ofTokens;
    // This check comes after the sign-in routes, because a program has no access token yet when it
    // calls those. Renewals issue the same constant, so `revokeAll` stops renewals but not an
    // access token already handed out.
    if (request.token !== "google-token") return { status: 401, json: { error: { message: "No token" } } };
    return answerDrive(account, request) ?? answerMail(account, request) ?? refusal(404);
  };
  const account: GoogleAccount = {
    url: server.url,
    tokens: new GoogleTokens(),
    env: {
      PLENARA_GOOGLE_ACCOUNTS_URL: server.url,
      PLENARA_GOOGLE_OAUTH_URL: server.url,
      PLENARA_GMAIL_URL: server.url,
      PLENARA_DRIVE_URL: server.url,
      GOOGLE_OAUTH_CLIENT_ID: "client",
      GOOGLE_OAUTH_CLIENT_SECRET: "secret",
    },
    files: [],
    emailAddress: "me@agency.example",
    mails: [],
    labels: [{ id: "INBOX", name: "INBOX" }],
    drafts: new Drafts(),
    units: new GoogleUnits(),
    pageSize: 100,
    requests,
    replace(route, reply) {
      const entry = { route, reply, left: reply.times ?? Number.POSITIVE_INFINITY };
      replacements.push(entry);
      return () => {
        // Setting the count to zero, instead of removing the entry, makes a second call harmless.
        entry.left = 0;
      };
    },
    delay(route, delayMs) {
      const entry = { route, delayMs };
      delays.push(entry);
      return () => void delays.splice(delays.indexOf(entry), 1);
    },
    connect(dataDir, scopes = []) {
      // `GoogleTokens` accepts this refresh token from the start, so the program can renew it
      // without a sign-in, until a test revokes it.
      const path = join(dataDir, "google", "credentials.json");
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, JSON.stringify({ refreshToken: LAID_TOKEN, scopes }), { mode: 0o600 });
    },
  };
  fileSandbox().onClose(server.close);
  return account;
}

function refusal(status: number): CloudReply {
  return { status, json: { error: { message: `Refused with ${status}` } } };
}

function answerDrive(account: GoogleAccount, request: CloudRequest): CloudReply | undefined {
  if (matchRoute("GET /drive/v3/files", request)) {
    const found = account.files
      .filter((file) => !file.isShared || request.query.includeItemsFromAllDrives === "true")
      .filter((file) => isFound(file, request.query.q ?? ""))
      .toSorted((a, b) => a.modifiedTime.localeCompare(b.modifiedTime));
    const { rows, nextPageToken } = page(found, request, account.pageSize);
    return { json: { files: rows.map(metaOf), nextPageToken } };
  }
  // Without an id, undefined passes the request on to mail. An id that no file has ends here with
  // a 404.
  const [id] =
    matchRoute("GET /drive/v3/files/*", request) ?? matchRoute("GET /drive/v3/files/*/export", request) ?? [];
  if (id === undefined) return undefined;
  const file = account.files.find((each) => each.id === id);
  if (!file) return refusal(404);
  const isContent = request.query.alt === "media" || request.path.endsWith("/export");
  if (!isContent) return { json: metaOf(file) };
  return { bytes: Buffer.from(file.content ?? ""), breaksOff: file.breaksOff };
}

/** Supports only the part of Drive's query language that the program uses. */
function isFound(file: DriveFile, query: string): boolean {
  const since = /modifiedTime > '([^']+)'/.exec(query)?.[1] ?? "1970-01-01";
  const parent = /'([^']+)' in parents/.exec(query)?.[1];
  const name = /name contains '([^']+)'/.exec(query)?.[1] ?? "";
  // A folder skips the date check if the query names the folder type, so old folders are still
  // listed. The parent and name conditions apply to it all the same.
  const isFolder = file.mimeType === FOLDER && query.includes(`mimeType = '${FOLDER}'`);
  if (parent !== undefined && parent !== file.parent) return false;
  // A missing name condition is an empty text, which every name includes. The date must be
  // strictly later: a file modified exactly at the given time is left out.
  return file.name.includes(name) && (isFolder || Date.parse(file.modifiedTime) > Date.parse(since));
}

function metaOf({ id, name, mimeType, modifiedTime }: DriveFile) {
  return { id, name, mimeType, modifiedTime, webViewLink: `https://drive.example/${id}` };
}
