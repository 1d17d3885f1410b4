import { getMailProvider } from "../../integrations/mail/mail-provider.js";
import { type Answer, SANDBOXED, sendNotFound } from "../exchange.js";

const PICTURE_TYPE = /^image\/[a-z0-9.+-]{1,32}$/i;

/** Sends a picture that is embedded in a mail. */
export const answerMailPicture: Answer = async ({ query, response, site }) => {
  const messageId = query.get("messageId") ?? "";
  const attachmentId = query.get("attachmentId") ?? "";
  const mimeType = query.get("mimeType") ?? "";
  const areIds = /^[\w-]{1,512}$/.test(messageId) && /^[\w-]{1,4096}$/.test(attachmentId);
  const bytes = areIds && (await readAttachment(messageId, attachmentId));
  if (!bytes) {
    sendNotFound(response);
    return;
  }
  response.writeHead(200, {
    // Don't let the picture run scripts. The mail's sender chose it, and some types, such as SVG, can contain scripts.
    ...SANDBOXED,
    "content-type": PICTURE_TYPE.test(mimeType) ? mimeType : "application/octet-stream",
    "content-length": bytes.length,
    "cache-control": "private, max-age=3600",
  });
  response.end(bytes);

  async function readAttachment(message: string, attachment: string): Promise<Uint8Array | undefined> {
    try {
      return await getMailProvider(site.ctx.config).getAttachmentBytes(message, attachment);
    } catch {
      return undefined;
    }
  }
};
