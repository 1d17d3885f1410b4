import { escapeHtml } from "../../../common/escape-html.js";
import { decodeReferences } from "../../../common/html/references.js";
import type { InlineImage, MailAttachment } from "../../../common/mail/inbox.js";
import { outsideHtml, outsideHtmlInSteps } from "../../../common/outside/html.js";
import { outsideLine, outsideText } from "../../../common/outside/words.js";
import { inSlices } from "../../agents/git/thread-time.js";
import type { Mail, MailHeader, MailPart } from "../../agents/google-services.js";

/** Returns a header's value as one clean line, because a stranger may have written it. */
export function headerValue(headers: readonly MailHeader[] | undefined, name: string): string {
  const wanted = name.toLowerCase();
  return outsideLine(headers?.find((header) => header.name.toLowerCase() === wanted)?.value ?? "");
}

const FARTHEST_ZONE_MINUTES = 14 * 60;

/**
 * Returns when a mail was received, in its sender's time zone, because "tomorrow" means the sender's day. Only the zone
 * comes from the mail's "Date" header, the time comes from Gmail.
 */
export function receivedAtOf({
  internalDate,
  payload,
}: Pick<Mail, "internalDate" | "payload">): string | undefined {
  if (!internalDate) return undefined;
  const atMs = Number(internalDate);
  const [zone, sign, hours, minutes] =
    / ([+-])(\d\d)(\d\d)\b/.exec(headerValue(payload?.headers, "Date")) ?? [];
  const ahead = Number(`${sign}1`) * (Number(hours) * 60 + Number(minutes));
  if (!zone || Math.abs(ahead) > FARTHEST_ZONE_MINUTES) return new Date(atMs).toISOString();
  return `${new Date(atMs + ahead * 60_000).toISOString().slice(0, 19)}${sign}${hours}:${minutes}`;
}

const [PLAIN, HTML] = ["text/plain", "text/html"] as const;
const isOf = (part: MailPart, type: string) => part.mimeType?.toLowerCase() === type;

/**
 * Returns the text of a mail. Uses its HTML if there is no plain text, or if the plain text says something that the
 * HTML doesn't, because mail programs show the HTML. Empty if there is neither.
 */
export async function messageBodyText(payload: MailPart | undefined): Promise<string> {
  try {
    const parts = bodyParts(payload, PLAIN);
    const text = await textOf(parts);
    const shown = bodyParts(payload, HTML);
    if (shown.every((part) => parts.includes(part))) return text;
    const seen = await textOf(shown);
    // Prefer the HTML if words are struck through, because plain text can't show that.
    return isTextContained(text, seen) && !seen.includes("~~") ? text : seen;
  } catch {
    return "";
  }
}

async function textOf(parts: readonly MailPart[]): Promise<string> {
  const texts: string[] = [];
  for (const part of parts) {
    const text = decodeBase64Url(part.body?.data);
    texts.push(isOf(part, HTML) ? await inSlices(outsideHtmlInSteps(text)) : outsideText(text));
  }
  return texts.length === 1 ? (texts[0] ?? "") : texts.flatMap((text) => text.trim() || []).join("\n\n");
}

/**
 * The address of a link. It is ignored when the two versions of a mail are compared, because mail programs write it in
 * only one of them.
 */
const ADDRESS = /\b(?:https?|mailto|tel):[^\s<>()]+/gi;
const LIST_NUMBER = /^[\s>]*\d{1,3}[.)]\s/;
/** Texts are compared in short pieces, because the search for a longer one can take minutes in a malicious mail. */
const PIECE = /.{1,50}/gsu;
const lettersOf = (text: string) =>
  text
    .replace(ADDRESS, "")
    .replace(/[^\p{L}\p{N}]+/gu, "")
    .toLowerCase();

/**
 * Checks whether all words of a text also appear in `seen`, in the same order. True if `seen` has no words, only
 * pictures.
 */
function isTextContained(text: string, seen: string): boolean {
  const letters = lettersOf(seen);
  let position = 0;
  for (const line of letters ? text.split("\n") : []) {
    for (const [piece] of lettersOf(line.replace(LIST_NUMBER, "")).matchAll(PIECE)) {
      const found = letters.indexOf(piece, position);
      if (found < 0) return false;
      position = found + piece.length;
    }
  }
  return true;
}

/**
 * Returns the parts with the text of a mail, in order. There can be several, because phones put a photo between two
 * texts, and mailing lists add a text of their own. If the same text is there in two types, returns the `wanted` one.
 * Leaves out attached mails, because somebody else wrote them.
 */
function bodyParts(part: MailPart | undefined, wanted: string): MailPart[] {
  if (!part || part.filename || part.mimeType?.toLowerCase().startsWith("message/")) return [];
  if (isOf(part, PLAIN) || isOf(part, HTML)) return part.body?.data ? [part] : [];
  const inner = (part.parts ?? []).map((one) => bodyParts(one, wanted)).filter(({ length }) => length > 0);
  if (!isOf(part, "multipart/alternative")) return inner.flat();
  return inner.find((parts) => parts.every((one) => isOf(one, wanted))) ?? inner.at(-1) ?? [];
}

function decodeBase64Url(data: string | undefined): string {
  return Buffer.from(data ?? "", "base64url").toString("utf8");
}

/** Returns the HTML of a mail. Null if there is none. */
export function messageBodyHtml(payload: MailPart | undefined): string | null {
  const parts = bodyParts(payload, HTML);
  if (!parts.some((part) => isOf(part, HTML))) return null;
  const html = parts.map((part) => {
    const text = decodeBase64Url(part.body?.data);
    return isOf(part, HTML) ? text : `<div style="white-space:pre-wrap">${escapeHtml(text)}</div>`;
  });
  return html.join("\n").trim() ? html.join("\n") : null;
}

/** Returns the preview that Gmail shows in its lists. Gmail escapes characters such as "<" in it. */
export function snippetText(snippet = ""): string {
  return outsideLine(outsideHtml(snippet));
}

/** Puts a single "Re:" in front, however many the subject already has. */
export function replySubject(subject: string): string {
  return `Re: ${subject.trim().replace(/^(?:re\s*:\s*)+/i, "")}`;
}

/** Yields a part and all parts inside it, in order. */
function* partsOf(part: MailPart | undefined): Generator<MailPart> {
  if (!part) return;
  yield part;
  for (const inner of part.parts ?? []) yield* partsOf(inner);
}

/** Returns the attached files of a mail. The parts of small files may already contain the bytes. */
export function attachmentParts(payload: MailPart | undefined): MailPart[] {
  return [...partsOf(payload)]
    .filter(({ filename }) => filename)
    .map((part) => ({ ...part, filename: outsideLine(part.filename ?? "") }));
}

export function messageAttachments(payload: MailPart | undefined): MailAttachment[] {
  return attachmentParts(payload).map(toAttachment);
}

/**
 * Returns the attached files, without the pictures that the mail's HTML shows. A part's content id doesn't prove that
 * it is shown, because some programs give one to each attachment.
 */
export function filesBesideMail(
  payload: MailPart | undefined,
  html = messageBodyHtml(payload),
): MailAttachment[] {
  const named = (html ?? "").matchAll(/\bcid:([^"'\s<>)]+)/gi);
  const shown = new Set(Array.from(named, ([, id = ""]) => decoded(decodeReferences(id))));
  return attachmentParts(payload)
    .filter(({ headers }) => !shown.has(contentId(headers)))
    .map(toAttachment);
}

function toAttachment({ filename = "", mimeType = "", body }: MailPart): MailAttachment {
  return { filename, mimeType, size: body?.size ?? 0, attachmentId: body?.attachmentId ?? "" };
}

function contentId(headers: readonly MailHeader[] | undefined): string {
  return headerValue(headers, "Content-ID").replace(/[<>\s]/g, "");
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Returns the pictures that the HTML of a mail can show. */
export function inlineImageParts(payload: MailPart | undefined): InlineImage[] {
  return [...partsOf(payload)].flatMap(({ mimeType = "", filename = "", headers, body }) => {
    const cid = contentId(headers);
    if (!cid || !/^image\//i.test(mimeType)) return [];
    return [
      {
        cid,
        mimeType,
        filename: outsideLine(filename),
        attachmentId: body?.attachmentId,
        size: body?.size ?? 0,
      },
    ];
  });
}
