import { decodeReferences } from "../../../common/html/references.js";
import type { InlineImage, MailAttachment } from "../../../common/mail/inbox.js";
import { outsideHtml, outsideHtmlInSteps } from "../../../common/outside/html.js";
import { outsideLine, outsideText } from "../../../common/outside/words.js";
import { inSlices } from "../../agents/git/thread-time.js";
import type { MailHeader, MailPart } from "../../agents/google-services.js";

/** Senders and subjects are a stranger's words, too. */
export function headerValue(headers: readonly MailHeader[] | undefined, name: string): string {
  const wanted = name.toLowerCase();
  return outsideLine(headers?.find((header) => header.name.toLowerCase() === wanted)?.value ?? "");
}

/** The text of a mail, made from its HTML where it has no other; empty when it has none. */
export async function messageBodyText(payload: MailPart | undefined): Promise<string> {
  try {
    const plain = findMimePart(payload, "text/plain");
    if (plain) return outsideText(decodeBase64Url(plain.body?.data));
    const html = decodeBase64Url(findMimePart(payload, "text/html")?.body?.data);
    return await inSlices(outsideHtmlInSteps(html));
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

/** The HTML of a mail; null when it has none. */
export function messageBodyHtml(payload: MailPart | undefined): string | null {
  const html = decodeBase64Url(findMimePart(payload, "text/html")?.body?.data);
  return html.trim() ? html : null;
}

/** What Gmail shows of a mail in its lists. It writes "<" and the like out, as HTML does. */
export function snippetText(snippet = ""): string {
  return outsideLine(outsideHtml(snippet));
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
  return [...partsOf(payload)]
    .filter(({ filename }) => filename)
    .map((part) => ({ ...part, filename: outsideLine(part.filename ?? "") }));
}

export function messageAttachments(payload: MailPart | undefined): MailAttachment[] {
  return attachmentParts(payload).map(toAttachment);
}

/**
 * The files that stand beside a mail, without the pictures that its HTML shows. That a part has an id doesn't tell:
 * some programs give one to each attachment.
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

/** The pictures that stand inside a mail. */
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
