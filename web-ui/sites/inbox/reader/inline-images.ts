import type { InlineImage } from "../../../../common/mail/inbox.js";
import type { ResolveCid } from "./picture-rules.js";
import { spellingsOf } from "./spellings-of.js";

export function inlineImageUrl(
  messageId: string,
  { attachmentId = "", mimeType }: Pick<InlineImage, "attachmentId" | "mimeType">,
): string {
  return `/api/email-inline-image?${new URLSearchParams({ messageId, attachmentId, mimeType })}`;
}

/** Returns a function that finds a message's pictures by the ids that its HTML uses. */
export function cidResolver(messageId: string, images: readonly InlineImage[]): ResolveCid {
  return (name) => {
    const names = spellingsOf(name);
    const image = images.find(({ cid, attachmentId }) => attachmentId && names.includes(cid));
    return image && inlineImageUrl(messageId, image);
  };
}
