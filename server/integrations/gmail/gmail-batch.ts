/*
 * Reads the metadata of many Gmail messages or threads by packing several GET requests into one
 * multipart request. `readMetadata` goes through the ids in groups, and `readGroup` sends each
 * group and asks again for the parts that failed for a passing reason. Deleted items are left out,
 * but any other id without a result makes the whole call throw, so callers don't get a list with
 * unexplained gaps.
 */
import { isObject, parseJson } from "../../../common/json.js";
import type { GmailOptions, Mail, MailThread } from "../../agents/google-services.js";
import {
  GmailApiError,
  gmailFetch,
  gmailHost,
  isRateLimit,
  MAILBOX_PATH,
  RetryWaits,
  sleepOf,
} from "./gmail-fetch.js";
import { assertGmailId } from "./gmail-messages.js";

/**
 * With 45 ids there are three groups, of 20, 20 and 5.
 */
const GROUP_SIZE = 20;
const MESSAGE_HEADERS: readonly string[] = [
  "From",
  "To",
  "Reply-To",
  "Subject",
  "Date",
  "Message-ID",
  "References",
];
const NAMED_IDS = 5;

const THREAD_HEADERS: readonly string[] = [
  "From",
  "To",
  "Reply-To",
  "Cc",
  "Subject",
  "Date",
  "Message-ID",
  "References",
  "List-Unsubscribe",
  "Auto-Submitted",
  "Precedence",
];

/** Returns the headers and sizes of many messages in few requests. Leaves out deleted ones. */
export async function getMessagesMetadata(
  ids: readonly string[],
  options: GmailOptions = {},
  headers: readonly string[] = MESSAGE_HEADERS,
): Promise<Mail[]> {
  const found = await readMetadata("messages", ids, headers, options);
  // The default stands before the spread, so a thread id in the response replaces it.
  return found.map((item) => ({ threadId: "", ...item }));
}

/** Returns the headers of many threads in few requests. Leaves out deleted threads. */
export async function getThreadsMetadata(
  ids: readonly string[],
  options: GmailOptions = {},
): Promise<MailThread[]> {
  const found = await readMetadata("threads", ids, THREAD_HEADERS, options);
  return found.map((item) => ({ messages: [], ...item }));
}

type Kind = "messages" | "threads";

interface Item {
  id: string;
}

async function readMetadata(
  kind: Kind,
  ids: readonly string[],
  headers: readonly string[],
  options: GmailOptions,
): Promise<Item[]> {
  // All ids are checked before the first request, because `batchBody` puts them into its lines
  // without escaping.
  for (const id of ids) assertGmailId(id);
  const found: Item[] = [];
  for (let start = 0; start < ids.length; start += GROUP_SIZE) {
    found.push(...(await readGroup(kind, ids.slice(start, start + GROUP_SIZE), start, headers, options)));
  }
  return found;
}

/**
 * The answer for one id. `item` is null unless the status is 200 and the content is a JSON object.
 */
interface Part {
  id: string;
  status: number;
  item: Item | null;
  isRateLimited: boolean;
}

async function readGroup(
  kind: Kind,
  ids: readonly string[],
  start: number,
  headers: readonly string[],
  options: GmailOptions,
): Promise<Item[]> {
  const items: Item[] = [];
  // `missing` holds the ids without a final answer, `waiting` those to ask for in the next round.
  // An id that fails with status 400, say, leaves `waiting` but stays in `missing`, so it isn't
  // tried again and is named in the error.
  const missing = new Set(ids);
  const waits = new RetryWaits();
  let waiting = [...ids];
  let status = 0;
  let wasRateLimited = false;
  for (let round = 0; waiting.length > 0; round++) {
    if (round > 0) {
      // Without a further wait the loop ends, and the ids still missing lead to the error below.
      const waitMs = waits.next(500, wasRateLimited);
      if (waitMs === undefined) break;
      await sleepOf(options)(waitMs);
    }
    // Differs for each group and round: the second round of the second group, with three ids left,
    // uses "batch_20_1_3".
    const boundary = `batch_${start}_${round}_${waiting.length}`;
    const answer = await gmailFetch(
      `${gmailHost()}/batch/gmail/v1`,
      {
        method: "POST",
        headers: { "content-type": `multipart/mixed; boundary=${boundary}` },
        body: batchBody(kind, waiting, boundary, headers),
      },
      options,
    );
    status = answer.status;
    const parts = readParts(answer.body.toString(), answer.headers.get("content-type"), status);
    const again: string[] = [];
    wasRateLimited = false;
    for (const part of parts) {
      if (part.item) items.push(part.item);
      // With status 404 or 410, the message or thread was deleted after the list was read, so it doesn't count as
      // missing.
      if (part.item || part.status === 404 || part.status === 410) missing.delete(part.id);
      else if (part.isRateLimited || (part.status >= 500 && part.status <= 599)) again.push(part.id);
      if (!part.isRateLimited) continue;
      wasRateLimited = true;
      // The batch as a whole can succeed while single parts are refused, so the error should carry
      // the status of the refused part.
      status = part.status;
    }
    // Drops an id that failed in one part but was answered in another.
    waiting = again.filter((id) => missing.has(id));
  }
  if (missing.size === 0) return items;
  const named = [...missing].slice(0, NAMED_IDS).join(", ");
  const more = missing.size > NAMED_IDS ? ", ..." : "";
  // The last argument is true only if the final round met a rate limit and ids were still waiting
  // for another try.
  throw new GmailApiError(
    `Gmail batch returned ${items.length} of ${ids.length} requested ${kind} (missing: ${named}${more})`,
    status,
    wasRateLimited && waiting.length > 0,
  );
}

/**
 * The empty line separates a part's own headers from the request inside it, and the two hyphens
 * after the last boundary end the body.
 */
function batchBody(kind: Kind, ids: readonly string[], boundary: string, headers: readonly string[]): string {
  const query = ["format=metadata", ...headers.map((name) => `metadataHeaders=${name}`)].join("&");
  const parts = ids.flatMap((id) => [
    `--${boundary}`,
    "Content-Type: application/http",
    `Content-ID: <${id}>`,
    "",
    `GET ${MAILBOX_PATH}/${kind}/${id}?${query}`,
  ]);
  return `${parts.map((line) => `${line}\r\n`).join("")}--${boundary}--`;
}

function readParts(text: string, contentType: string | null, status: number): Part[] {
  const boundary = /boundary="?([^";]+)"?/i.exec(contentType ?? "")?.[1];
  if (!boundary) {
    throw new GmailApiError(
      `Gmail batch response has no multipart boundary in its content-type (${contentType ?? "none"})`,
      status,
    );
  }
  // Parts are matched by their Content-ID and not by their position: "<response-18c>" belongs to
  // the id "18c".
  return text.split(`--${boundary}`).flatMap((piece) => {
    const partStatus = /^HTTP\/[\d.]+ (\d{3})/m.exec(piece)?.[1];
    const id = /^Content-ID:\s*<?(?:response-)?([^>\s]+)>?/im.exec(piece)?.[1];
    // Drops the text before the first boundary and the "--" after the last one, which have neither
    // a status nor an id.
    if (!partStatus || !id) return [];
    // Takes everything from the first "{" to the last "}", so the headers before the JSON needn't
    // be parsed.
    const json = parseJson(piece.slice(piece.indexOf("{"), piece.lastIndexOf("}") + 1));
    const item = partStatus === "200" && isObject(json) ? { id, ...json } : null;
    return [{ id, status: Number(partStatus), item, isRateLimited: isRateLimit(Number(partStatus), json) }];
  });
}
