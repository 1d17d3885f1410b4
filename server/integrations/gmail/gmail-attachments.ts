import type { GmailOptions } from "../../agents/google-services.js";
import { GmailApiError, gmailFetch, mailboxUrl } from "./gmail-fetch.js";
import { assertGmailId } from "./gmail-messages.js";

/**
 * Returns a whole attachment, for small files and for pictures on the page. Other files go through
 * `readGmailAttachment`.
 */
export async function getGmailAttachment(
  messageId: string,
  attachmentId: string,
  options?: GmailOptions,
): Promise<Buffer> {
  const pieces: Buffer[] = [];
  await readGmailAttachment(messageId, attachmentId, (piece) => void pieces.push(piece), options);
  return Buffer.concat(pieces);
}

/**
 * Downloads an attachment and passes it on in pieces. Decoding it as one text would block the server and with it every
 * terminal.
 */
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
/**
 * How many characters are kept from the last piece, so that `BEGINNING` is found even if it is split between two
 * pieces.
 */
const KEPT_CHARACTERS = 64;

/** Extracts the bytes from a response of the form {"size": 3, "data": "<base64url>"}. */
export class AttachmentReader {
  private state: "before" | "inside" | "after" = "before";
  /** The end of the last piece, which can only be read together with the next one. */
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
    // The file's data ends at the first character that isn't Base64. This may be a "=", which only fills up the last
    // group of four.
    const end = text.search(/[^\w+/-]/);
    if (end !== -1) {
      this.state = "after";
      return Buffer.from(text.slice(0, end), "base64url");
    }
    const whole = text.length - (text.length % 4);
    this.held = text.slice(whole);
    return Buffer.from(text.slice(0, whole), "base64url");
  }

  /**
   * Call this after the last piece. Returns null if the response was cut short, or isn't Gmail's but a proxy's HTML
   * page. A JSON response without data is an empty file.
   */
  end(): Buffer | null {
    const isWhole = this.state === "before" ? /\}\s*$/.test(this.held) : this.state === "after";
    return isWhole ? Buffer.alloc(0) : null;
  }
}
