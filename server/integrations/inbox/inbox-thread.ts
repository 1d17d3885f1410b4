import type { ThreadSummary } from "../../../common/mail/inbox.js";
import type { Mail, MailThread } from "../../agents/google-services.js";
import { headerValue, receivedAtOf, snippetText } from "../gmail/mail-text.js";
import { parseAddressList } from "../mail/address-list.js";
import { answerRecipients } from "../mail/answer-recipients.js";

export const isDraft = ({ labelIds }: Pick<Mail, "labelIds">) => labelIds?.includes("DRAFT") ?? false;

export function toInboxThread({ id, messages }: MailThread, accountEmail: string): ThreadSummary {
  const me = accountEmail.toLowerCase();
  const drafts = messages.filter(isDraft);
  const written = messages.filter((message) => !isDraft(message));
  const shown = written.length > 0 ? written : messages;
  const last = shown.at(-1);
  const receivedAt = last && receivedAtOf(last);
  const header = (message: Mail | undefined, name: string) => headerValue(message?.payload?.headers, name);
  const senderOf = (message: Mail | undefined) => parseAddressList(header(message, "From"))[0];
  // Check the label too, because the user may write from several addresses.
  const isOwn = (message: Mail | undefined) =>
    message?.labelIds?.includes("SENT") === true || senderOf(message)?.email === me;

  const names = new Map<string, string>();
  const emails = new Set<string>();
  for (const message of shown) {
    const sender = senderOf(message);
    if (sender && !names.has(sender.email)) {
      const name = sender.name || sender.email.slice(0, sender.email.lastIndexOf("@"));
      names.set(sender.email, isOwn(message) ? "me" : name);
    }
    for (const field of ["From", "To", "Cc"]) {
      for (const { email } of parseAddressList(header(message, field))) emails.add(email);
    }
  }
  const labels = new Set(shown.flatMap(({ labelIds }) => labelIds ?? []));
  return {
    threadId: id,
    messageId: last?.id ?? "",
    latestMessageId: last?.id ?? "",
    from: header(last, "From"),
    answerTo: last ? answerRecipients(last) : "",
    subject: header(last, "Subject"),
    snippet: snippetText(last?.snippet),
    labels: [...labels],
    ...(receivedAt && { receivedAt }),
    messageCount: written.length,
    participants: [...names.values()],
    participantEmails: [...emails],
    unread: labels.has("UNREAD"),
    lastFromMe: isOwn(last),
    hasDraft: drafts.length > 0,
    ...(drafts.length > 0 && { draftMessageIds: drafts.map((draft) => draft.id) }),
  };
}
