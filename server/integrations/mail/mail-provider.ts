import type { AppConfig } from "../../../common/records/config.js";

/** A mail account. What it can't do is missing. */
export interface MailProvider {
  getAttachmentBytes?(messageId: string, attachmentId: string): Promise<Uint8Array>;
}

export function getMailProvider(config: Pick<AppConfig, "email">): MailProvider {
  if (config.email?.provider !== "o365") return {};
  throw new Error("Office 365 mail is not yet available. Switch the email provider to Gmail in Settings.");
}
