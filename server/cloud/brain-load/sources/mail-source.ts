import { createHash } from "node:crypto";
import type { BrainLoadProfile } from "../../../../common/records/brain-load.js";
import type { Mail, MailPart } from "../../../agents/google-services.js";
import { errorMessage } from "../../../lib/log.js";
import {
  addressesIn,
  type BrainLoadItem,
  cutText,
  dayOf,
  isOfDomains,
  MAX_TEXT_CHARACTERS,
  type SourceFailure,
} from "../item.js";
import { failureReason, isRefusal, reasonForItem } from "./google-trouble.js";
import type { SourceServices } from "./source-services.js";

const HEADERS = [
  "From",
  "To",
  "Cc",
  "Bcc",
  "Reply-To",
  "Subject",
  "Date",
  "Message-ID",
  "List-Unsubscribe",
  "Precedence",
] as const;
const PEOPLE = ["From", "To", "Cc", "Bcc", "Reply-To"] as const;

const PAGE_SIZE = 100;
const GROUP_SIZE = 20;
const MAX_EARLIER_CHARACTERS = 2_000;
const MESSAGE_UNITS = 20;
const THREAD_UNITS = 40;
const LIST_UNITS = 5;

/** Returns the keys of the sources that must not be read. */
export type BlockedCheck = (keys: readonly string[]) => Promise<ReadonlySet<string>>;

/** A mail from or to the client, in the thread of a mail that is being read. */
interface ClientMessage {
  id: string;
  key: string;
  at: number;
  /** Only the start of the mail's text, because no more of it is used. */
  text: string;
}

/** Reads the client's mails for one run. Requests each thread, and which of its mails are blocked, only once. */
export function gmailSource(services: SourceServices) {
  const { google, token, pacer, signal } = services;
  const options = { getToken: token, signal };
  const threads = new Map<string, Promise<ClientMessage[]>>();
  const blocked = new Map<string, Promise<ReadonlySet<string>>>();

  async function metadata(ids: readonly string[]): Promise<Mail[]> {
    await pacer.take(ids.length * MESSAGE_UNITS, signal);
    return google.getMessagesMetadata(ids, options, HEADERS);
  }

  async function findIds(query: string, labelIds: readonly string[]): Promise<string[]> {
    const found = new Set<string>();
    for (const label of labelIds.length > 0 ? labelIds : [null]) {
      let pageToken: string | undefined;
      do {
        await pacer.take(LIST_UNITS, signal);
        const search = { query, maxResults: PAGE_SIZE, pageToken, labelIds: label === null ? [] : [label] };
        const page = await google.listGmailMessages(search, options);
        for (const id of page.ids) found.add(id);
        pageToken = page.nextPageToken;
      } while (pageToken);
    }
    return [...found];
  }

  /** Requests the mails one by one. Otherwise a single mail that Gmail can't return would make the whole group fail. */
  async function metadataOneByOne(ids: readonly string[], failures: SourceFailure[]): Promise<Mail[]> {
    const found: Mail[] = [];
    for (const id of ids) {
      try {
        found.push(...(await metadata([id])));
      } catch (error) {
        signal?.throwIfAborted();
        // Only continue if Google refused this one mail. After any other error, the next requests would probably fail,
        // too.
        if (!isRefusal(error)) throw error;
        failures.push({ key: `gmail:id:${id}`, error: errorMessage(error), reason: failureReason(error) });
      }
    }
    return found;
  }

  /** Finds the mails from and to the client since a time. Doesn't read their texts yet. */
  async function headers(
    domains: readonly string[],
    { labelIds, query }: BrainLoadProfile["sources"]["gmail"],
    since: number,
  ): Promise<{ items: BrainLoadItem[]; failures: SourceFailure[] }> {
    const people = domains.map((domain) => `from:${domain} OR to:${domain} OR cc:${domain}`).join(" OR ");
    const extra = query.trim() ? ` ${query}` : "";
    const ids = await findIds(`(${people}) after:${Math.floor(since / 1_000)}${extra}`, labelIds);
    const failures: SourceFailure[] = [];
    const items: BrainLoadItem[] = [];
    for (let start = 0; start < ids.length; start += GROUP_SIZE) {
      const group = ids.slice(start, start + GROUP_SIZE);
      const mails = await metadata(group).catch((error: unknown) => {
        signal?.throwIfAborted();
        if (failureReason(error) === "rate-limited") throw error;
        return metadataOneByOne(group, failures);
      });
      items.push(...mails.map(mailItem).filter(({ modifiedAt }) => modifiedAt > since));
    }
    return { items: items.toSorted((a, b) => a.modifiedAt - b.modifiedAt), failures };
  }

  function mailItem(mail: Mail): BrainLoadItem {
    const header = (name: (typeof HEADERS)[number]) => google.headerValue(mail.payload?.headers, name);
    const modifiedAt = Number(mail.internalDate ?? 0);
    const messageId = header("Message-ID").trim();
    const subject = header("Subject").trim();
    const isAutomatic = /^(?:automatic reply|out of office)/i.test(subject);
    const isList = /^(?:bulk|list)$/i.test(header("Precedence").trim());
    return {
      key: keyOf(mail.id, messageId),
      version: createHash("sha256").update(`${mail.id}:${mail.internalDate}`).digest("hex"),
      kind: "gmail",
      title: subject,
      url: messageId ? mailUrl(messageId) : `${MAIL_CLIENT}#all/${mail.threadId}`,
      date: dayIn(header("Date")) ?? dayOf(modifiedAt),
      modifiedAt,
      participants: participantsOf(mail),
      bulk: header("List-Unsubscribe") !== "" || isList || isAutomatic,
      text: "",
      truncated: false,
      unread: {
        source: "mail",
        id: mail.id,
        threadId: mail.threadId,
        sizeEstimate: mail.sizeEstimate ?? 0,
      },
    };
  }

  function participantsOf({ payload }: Mail): string[] {
    return addressesIn(PEOPLE.map((name) => google.headerValue(payload?.headers, name)).join("\n"));
  }

  async function clientMessages(threadId: string, domains: readonly string[]): Promise<ClientMessage[]> {
    await pacer.take(THREAD_UNITS, signal);
    const { messages } = await google.getGmailThread(threadId, options);
    const ofClient = messages.filter((mail) =>
      participantsOf(mail).some((address) => isOfDomains(address, domains)),
    );
    return Promise.all(
      ofClient.map(async (mail) => ({
        id: mail.id,
        key: keyOf(mail.id, google.headerValue(mail.payload?.headers, "Message-ID").trim()),
        at: Number(mail.internalDate ?? 0),
        text: (await google.messageBodyText(mail.payload)).trim().slice(0, MAX_EARLIER_CHARACTERS),
      })),
    );
  }

  /** Returns the texts of earlier mails in the thread, from and to the client, newest first. */
  async function earlierText(
    { modifiedAt }: BrainLoadItem,
    { id, threadId }: { id: string; threadId: string },
    domains: readonly string[],
    blockedCheck: BlockedCheck,
  ): Promise<string> {
    const messages = await once(threads, threadId, () => clientMessages(threadId, domains));
    const earlier = messages.filter((message) => message.id !== id && message.at < modifiedAt);
    if (earlier.length === 0) return "";
    const unwanted = await once(blocked, threadId, () => blockedCheck(messages.map(({ key }) => key)));
    return earlier
      .filter(({ key, text }) => text && !unwanted.has(key))
      .toSorted((a, b) => b.at - a.at)
      .map(({ text }) => text)
      .join("\n\n")
      .slice(0, MAX_EARLIER_CHARACTERS);
  }

  /** Returns the mail with its text, or the failure. Throws if the team cloud can't say which mails are blocked. */
  async function read(
    item: BrainLoadItem,
    mail: { id: string; threadId: string },
    domains: readonly string[],
    blockedCheck: BlockedCheck,
  ): Promise<BrainLoadItem | SourceFailure> {
    let isAskingBrain = false;
    const check: BlockedCheck = async (keys) => {
      isAskingBrain = true;
      const found = await blockedCheck(keys);
      isAskingBrain = false;
      return found;
    };
    try {
      await pacer.take(MESSAGE_UNITS, signal);
      const { payload } = await google.getGmailMessage(mail.id, options);
      const body = await google.messageBodyText(payload);
      const earlier = await earlierText(item, mail, domains, check);
      const { unread: _, ...rest } = item;
      return {
        ...rest,
        ...cutText(earlier ? `${body}\n\n--- Earlier in the thread ---\n${earlier}` : body),
        bulk: item.bulk || (!body.trim() && hasPart(payload, "text/calendar")),
      };
    } catch (error) {
      signal?.throwIfAborted();
      if (isAskingBrain) throw error;
      const reason = await reasonForItem(error, () => metadata([mail.id]));
      return { key: item.key, error: errorMessage(error), reason, version: item.version };
    }
  }

  return { headers, read };
}

/** Estimates the length of a mail's text from the mail's size. */
export function estimateChars({ unread }: BrainLoadItem): number {
  const size = unread?.source === "mail" ? unread.sizeEstimate : 0;
  return Math.min(Math.round(size * 0.16) + 2_000, MAX_TEXT_CHARACTERS);
}

/**
 * Requests each key only once, and gives all callers the same answer. If a request fails, the next caller tries again.
 */
function once<T>(answers: Map<string, Promise<T>>, key: string, ask: () => Promise<T>): Promise<T> {
  const known = answers.get(key);
  if (known) return known;
  const answer = ask();
  answers.set(key, answer);
  answer.catch(() => answers.delete(key));
  return answer;
}

function keyOf(id: string, messageId: string): string {
  return messageId ? `gmail:${messageId}` : `gmail:id:${id}`;
}

const MAIL_CLIENT = "https://mail.google.com/mail/u/0/";

/** Returns a link that finds a mail in Gmail by its Message-ID. */
export function mailUrl(messageId: string): string {
  return `${MAIL_CLIENT}#search/${encodeURIComponent(`rfc822msgid:${messageId.replace(/^<|>$/g, "")}`)}`;
}

const MONTHS = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];

/** Returns the day in the sender's time zone. Null if the header has no date. */
function dayIn(header: string): string | null {
  const [, day = "", month = "", year] = /\b(\d{1,2})\s+([a-z]{3})[a-z]*\s+(\d{4})\b/i.exec(header) ?? [];
  const number = MONTHS.indexOf(month.toLowerCase()) + 1;
  return number > 0 ? `${year}-${String(number).padStart(2, "0")}-${day.padStart(2, "0")}` : null;
}

function hasPart(part: MailPart | undefined, mimeType: string): boolean {
  if (!part) return false;
  return part.mimeType === mimeType || (part.parts ?? []).some((inner) => hasPart(inner, mimeType));
}
