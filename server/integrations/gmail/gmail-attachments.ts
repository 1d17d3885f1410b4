import type { GmailOptions } from "../../agents/google-services.js";
import { GmailApiError, gmailFetch, mailboxUrl } from "./gmail-fetch.js";
import { assertGmailId } from "./gmail-messages.js";

/** For what is shown or small. A file of any size goes through `readGmailAttachment`. */
export async function getGmailAttachment(
  messageId: string,
  attachmentId: string,
  options?: GmailOptions,
): Promise<Buffer> {
  const pieces: Buffer[] = [];
  await readGmailAttachment(messageId, attachmentId, (piece) => void pieces.push(piece), options);
  return Buffer.concat(pieces);
}

/** Hands over the file piece by piece: as one text it would hold up every terminal while it is decoded. */
export async function readGmailAttachment(
  messageId: string,
  attachmentId: string,
  take: (piece: Buffer) => Promise<void> | void,
  options?: GmailOptions,
): Promise<void> {
  const reader = new AttachmentReader();
  const path = `messages/${assertGmailId(messageId)}/attachments/${assertGmailId(attachmentId)}`;
  await gmailFetch(
    mailboxUrl(path),
    {
      async take(piece) {
        const bytes = reader.read(piece);
        if (bytes.length > 0) await take(bytes);
      },
    },
    options,
  );
  const rest = reader.end();
  if (!rest) throw new GmailApiError("Gmail's answer could not be read.", 200);
  if (rest.length > 0) await take(rest);
}

const BEGINNING = /"data"\s*:\s*"/;
/** Longer than any beginning that Gmail writes. */
const KEPT_CHARACTERS = 64;

/** Finds the bytes in an answer of the form {"size": 3, "data": "<base64url>"}. */
export class AttachmentReader {
  private state: "before" | "inside" | "after" = "before";
  /** What a later piece goes on with. */
  private held = "";

  read(piece: Uint8Array): Buffer {
    let text = this.held + Buffer.from(piece.buffer, piece.byteOffset, piece.length).toString("latin1");
    this.held = "";
    if (this.state === "before") {
      const begin = BEGINNING.exec(text);
      if (!begin) {
        this.held = text.slice(-KEPT_CHARACTERS);
        return Buffer.alloc(0);
      }
      this.state = "inside";
      text = text.slice(begin.index + begin[0].length);
    }
    if (this.state === "after") return Buffer.alloc(0);
    // Whatever fills up the last four characters is no part of the file.
    const end = text.search(/[^\w+/-]/);
    if (end !== -1) {
      this.state = "after";
      return Buffer.from(text.slice(0, end), "base64url");
    }
    const whole = text.length - (text.length % 4);
    this.held = text.slice(whole);
    return Buffer.from(text.slice(0, whole), "base64url");
  }

  /** Null when the file has not come to its end. An answer without one is an empty file, a page of a proxy is none. */
  end(): Buffer | null {
    const isWhole = this.state === "before" ? /\}\s*$/.test(this.held) : this.state === "after";
    return isWhole ? Buffer.alloc(0) : null;
  }
}
