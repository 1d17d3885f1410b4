/*
 * Builds a MIME mail as text and returns it in base64url. The body becomes a section first, either
 * plain text alone or plain text and HTML as alternatives. If there are files, that section
 * becomes the first part of an outer multipart, and the files follow it. The header values that
 * come from the caller are cut to one line before they are written, and the bodies and files are
 * written in base64.
 */
import { randomBytes } from "node:crypto";
import { addressPiece, splitAddressList } from "./address-list.js";

export interface MimeAttachment {
  filename: string;
  contentType: string;
  /**
   * May be a view into a larger buffer; encodeBytes respects its offset and length.
   */
  bytes: Uint8Array;
}

export interface MessageToCompose {
  /** The recipients as an address list. Empty for a draft without any. */
  to: string;
  subject: string;
  /** Plain text. */
  body: string;
  bodyHtml?: string | undefined;
  /** Message ids from the headers of the answered mail. */
  inReplyTo?: string | undefined;
  references?: string | undefined;
  attachments?: readonly MimeAttachment[] | undefined;
}

const LINE = "\r\n";
const PLAIN = 'Content-Type: text/plain; charset="UTF-8"';
const HTML = 'Content-Type: text/html; charset="UTF-8"';
const BASE64 = "Content-Transfer-Encoding: base64";

/** Returns a whole mail, encoded as Gmail expects it for drafts. */
export function composeMimeMessage(message: MessageToCompose): string {
  const { bodyHtml, attachments = [] } = message;
  // Cutting comes before the check, so a value that starts with a line break counts as no
  // recipient and writes no To header.
  const to = firstLine(message.to).trim();
  const head = [
    ...(to ? [`To: ${encodeRecipients(to)}`] : []),
    `Subject: ${encodeWord(firstLine(message.subject))}`,
    "MIME-Version: 1.0",
  ];
  const threading = [
    ...(message.inReplyTo ? [`In-Reply-To: ${firstLine(message.inReplyTo)}`] : []),
    ...(message.references ? [`References: ${firstLine(message.references)}`] : []),
  ];
  const text = textSection(message);
  if (attachments.length > 0) {
    const { header, body } = withAttachments(message, text, attachments);
    return finish([...head, ...threading, header], body);
  }
  // Both orders keep the threading headers above the blank line that ends the header block. Placed
  // after it, they would be read as body text.
  const headers = bodyHtml ? [...threading, ...text.headers] : [...text.headers, ...threading];
  return finish([...head, ...headers], text.body);
}

function finish(headers: readonly string[], body: string): string {
  // The empty entry yields the blank line between headers and body. For example, headers A and B
  // with body C become A, B, an empty line and C, joined by CRLF.
  return Buffer.from([...headers, "", body].join(LINE)).toString("base64url");
}

interface Section {
  headers: string[];
  body: string;
  /**
   * Set only if the section is itself a multipart.
   */
  boundary?: string;
}

function textSection({ body, bodyHtml }: MessageToCompose): Section {
  const plain = encodeBytes(Buffer.from(body));
  // An empty HTML body counts as none, so the mail stays a single text part without a boundary.
  if (!bodyHtml) return { headers: [PLAIN, BASE64], body: plain };
  // Searches the raw texts, although the parts hold them in base64.
  const boundary = freeBoundary([body, bodyHtml]);
  // Plain text comes before HTML because mail programs prefer the last alternative that they can
  // show. The empty entries end the headers of each part, and the final boundary with two more
  // hyphens closes the multipart.
  const parts = [
    `--${boundary}`,
    PLAIN,
    BASE64,
    "",
    plain,
    `--${boundary}`,
    HTML,
    BASE64,
    "",
    encodeBytes(Buffer.from(bodyHtml)),
    `--${boundary}--`,
  ];
  const header = `Content-Type: multipart/alternative; boundary="${boundary}"`;
  return { headers: [header], body: parts.join(LINE), boundary };
}

function withAttachments(
  { body, bodyHtml = "" }: MessageToCompose,
  text: Section,
  attachments: readonly MimeAttachment[],
): { header: string; body: string } {
  const files = attachments.map(({ filename, contentType, bytes }) => ({
    name: encodeWord(firstLine(filename).replaceAll('"', "")),
    type: firstLine(contentType),
    data: encodeBytes(bytes),
  }));
  // Includes the inner boundary, because an outer boundary equal to it would end the nested
  // multipart in the wrong place.
  const texts = [body, bodyHtml, text.body, text.boundary ?? "", ...files.map(({ data }) => data)];
  const boundary = freeBoundary(texts);
  // The headers of the text section move into the first part here. With HTML that is the
  // multipart/alternative header, so the pair of text and HTML stays together as one part beside
  // the files.
  const parts = [
    `--${boundary}`,
    ...text.headers,
    "",
    text.body,
    ...files.flatMap(({ name, type, data }) => [
      `--${boundary}`,
      `Content-Type: ${type}; name="${name}"`,
      BASE64,
      `Content-Disposition: attachment; filename="${name}"`,
      "",
      data,
    ]),
    `--${boundary}--`,
  ];
  return { header: `Content-Type: multipart/mixed; boundary="${boundary}"`, body: parts.join(LINE) };
}

/** Returns only the first line of a header's value, because a second line would become another header. */
function firstLine(text: string): string {
  // Splits at either character, so CR, LF and CRLF each end the value. "One\nBcc: x" gives "One".
  return text.split(/[\r\n]/, 1)[0] ?? "";
}

/**
 * Accepts printable ASCII and tabs. Other control characters fail the test too, so encodeWord puts
 * them into base64.
 */
const isAscii = (text: string) => /^[\u0020-\u007e\t]*$/.test(text);

function encodeWord(text: string): string {
  return isAscii(text) ? text : `=?UTF-8?B?${Buffer.from(text).toString("base64")}?=`;
}

/** Encodes the names. Addresses must not be encoded, so entries that aren't a name with an address stay as they are. */
function encodeRecipients(to: string): string {
  // An ASCII list needs no encoding and keeps its quotes and spacing exactly.
  if (isAscii(to)) return to;
  return splitAddressList(to)
    .map((piece) => {
      const { name, address } = addressPiece(piece);
      return name && isAscii(address) && !isAscii(name) ? `${encodeWord(name)} <${address}>` : piece;
    })
    .join(", ");
}

function encodeBytes(bytes: Uint8Array): string {
  // The offset and length matter: a Uint8Array can cover just part of its ArrayBuffer, and without
  // them the neighbouring bytes would end up in the mail.
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("base64");
  // Wraps at 76 characters, the MIME limit for a base64 line. For example, 100 bytes give 136
  // characters, so one line of 76 and one of 60. Empty input matches nothing and gives an empty
  // string.
  return (text.match(/.{1,76}/g) ?? []).join(LINE);
}

function freeBoundary(texts: readonly string[]): string {
  // Draws a new random boundary until none of the texts contains it. A collision is so unlikely
  // that the first draw normally returns.
  for (;;) {
    const boundary = `----=_Part_${randomBytes(16).toString("hex")}`;
    if (!texts.some((text) => text.includes(boundary))) return boundary;
  }
}
