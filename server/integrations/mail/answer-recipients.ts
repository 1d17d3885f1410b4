import type { Mail } from "../../agents/google-services.js";
import { headerValue } from "../gmail/mail-text.js";

/** Who gets an answer: whom the mail names for that, else its sender. After one's own mail, whom that went to. */
export function answerRecipients({ labelIds = [], payload }: Pick<Mail, "labelIds" | "payload">): string {
  const header = (name: string) => headerValue(payload?.headers, name);
  const sender = header("Reply-To") || header("From");
  return (labelIds.includes("SENT") && header("To")) || sender;
}
