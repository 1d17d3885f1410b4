import type { InlineImage } from "../../../common/mail/inbox.js";
import type { MailHeader, MailPart } from "../../agents/google-services.js";

export function headerValue(headers: readonly MailHeader[] | undefined, name: string): string {
  const wanted = name.toLowerCase();
  return headers?.find((header) => header.name.toLowerCase() === wanted)?.value ?? "";
}

/** The text of a mail, made from its HTML where it has no other; empty when it has none. */
export function messageBodyText(payload: MailPart | undefined): string {
  try {
    const plain = findMimePart(payload, "text/plain");
    if (plain) return decodeBase64Url(plain.body?.data);
    return htmlToText(decodeBase64Url(findMimePart(payload, "text/html")?.body?.data));
  } catch {
    return "";
  }
}

/** The first part of the type that is no attachment. */
function findMimePart(part: MailPart | undefined, mimeType: string): MailPart | null {
  if (!part) return null;
  if (!part.filename && part.mimeType === mimeType && part.body?.data) return part;
  for (const inner of part.parts ?? []) {
    const found = findMimePart(inner, mimeType);
    if (found) return found;
  }
  return null;
}

function decodeBase64Url(data: string | undefined): string {
  return Buffer.from(data ?? "", "base64url").toString("utf8");
}

const ENTITIES: readonly (readonly [string, string])[] = [
  ["&nbsp;", " "],
  ["&lt;", "<"],
  ["&gt;", ">"],
  ["&quot;", '"'],
  ["&#39;", "'"],
  // Last of all, or markup that was written out as text turns into markup.
  ["&amp;", "&"],
];

/** No pattern may look far ahead for an end that isn't there: mails of strangers are long on purpose. */
export function htmlToText(html: string): string {
  const text = html
    .replace(/<(script|style)\b(?:(?!<\1\b)[\s\S])*?<\/\1\s*>/gi, "")
    .replace(/<br\s*\/?>/gi, "\n")
    .replace(/<\/(?:p|div|tr|h[1-6])\s*>/gi, "\n")
    .replace(/<[^<>]*>/g, "");
  return ENTITIES.reduce((result, [entity, character]) => result.replaceAll(entity, character), text)
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

/** The HTML of a mail; null when it has none. */
export function messageBodyHtml(payload: MailPart | undefined): string | null {
  const html = decodeBase64Url(findMimePart(payload, "text/html")?.body?.data);
  return html.trim() ? html : null;
}

/** One "Re:", however many stood there. */
export function replySubject(subject: string): string {
  return `Re: ${subject.trim().replace(/^(?:re\s*:\s*)+/i, "")}`;
}

/** A part and all that are in it, in their order. */
function* partsOf(part: MailPart | undefined): Generator<MailPart> {
  if (!part) return;
  yield part;
  for (const inner of part.parts ?? []) yield* partsOf(inner);
}

/** The files of a mail; the bytes of a small one may be there already. */
export function attachmentParts(payload: MailPart | undefined): MailPart[] {
  return [...partsOf(payload)].filter(({ filename }) => filename);
}

export interface MailAttachment {
  filename: string;
  mimeType: string;
  size: number;
  attachmentId: string;
}

export function messageAttachments(payload: MailPart | undefined): MailAttachment[] {
  return attachmentParts(payload).map(({ filename = "", mimeType = "", body }) => ({
    filename,
    mimeType,
    size: body?.size ?? 0,
    attachmentId: body?.attachmentId ?? "",
  }));
}

/** The pictures that stand inside a mail. */
export function inlineImageParts(payload: MailPart | undefined): InlineImage[] {
  return [...partsOf(payload)].flatMap(({ mimeType = "", filename = "", headers, body }) => {
    const cid = headerValue(headers, "Content-ID").replace(/[<>\s]/g, "");
    if (!cid || !/^image\//i.test(mimeType)) return [];
    return [{ cid, mimeType, filename, attachmentId: body?.attachmentId, size: body?.size ?? 0 }];
  });
}
