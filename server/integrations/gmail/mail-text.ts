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
