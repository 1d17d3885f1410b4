import type { Mail } from "../../agents/google-services.js";
import { headerValue } from "../gmail/mail-text.js";

/**
 * Returns who gets an answer to a mail: the "Reply-To" address, or else the sender. If the user sent the mail, the
 * people it went to.
 */
export function answerRecipients({ labelIds = [], payload }: Pick<Mail, "labelIds" | "payload">): string {
  const header = (name: string) => headerValue(payload?.headers, name);
  const sender = header("Reply-To") || header("From");
  return (labelIds.includes("SENT") && header("To")) || sender;
}
