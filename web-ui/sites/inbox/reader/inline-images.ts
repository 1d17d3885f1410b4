import type { InlineImage } from "../../../../common/mail/inbox.js";
import type { ResolveCid } from "./picture-rules.js";

export function inlineImageUrl(
  messageId: string,
  { attachmentId = "", mimeType }: Pick<InlineImage, "attachmentId" | "mimeType">,
): string {
  return `/api/email-inline-image?${new URLSearchParams({ messageId, attachmentId, mimeType })}`;
}

/** Finds a message's pictures by the ids that its HTML names them by. */
export function cidResolver(messageId: string, images: readonly InlineImage[]): ResolveCid {
  return (name) => {
    const names = [name, decoded(name)];
    const image = images.find(({ cid, attachmentId }) => attachmentId && names.includes(cid));
    return image && inlineImageUrl(messageId, image);
  };
}

/** In an address the id may be written with escapes. */
function decoded(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
