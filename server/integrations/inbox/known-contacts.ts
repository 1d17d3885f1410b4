import type { Contact } from "../../../common/mail/inbox.js";
import type { AgentsContext } from "../../agents/context.js";
import { getMessagesMetadata } from "../gmail/gmail-batch.js";
import { listGmailMessages } from "../gmail/gmail-messages.js";
import { headerValue } from "../gmail/mail-text.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { rankContacts } from "./contacts.js";

const THREADS_READ = 50;
const SENT_READ = 100;

/** The recipients of the last sent messages, by message id. Messages never change, so each is read only once. */
let recipients = new Map<string, string[]>();

/** Returns the people who write to the user and whom the user writes to, the most frequent first. */
export async function knownContacts(
  { config }: Pick<AgentsContext, "config">,
  { limit }: { limit: number },
): Promise<Contact[]> {
  const provider = getMailProvider(config);
  const [senders, sentTo, me] = await Promise.all([
    provider.listThreads({ maxResults: Math.min(THREADS_READ, limit) }).then(
      (threads) => threads.map(({ from }) => from),
      () => [],
    ),
    recentRecipients(Math.min(SENT_READ, limit)).catch(() => []),
    provider.accountEmail().catch(() => ""),
  ]);
  return rankContacts([...senders, ...sentTo]).filter(({ email }) => email !== me.toLowerCase());
}

async function recentRecipients(maxResults: number): Promise<string[]> {
  const { ids } = await listGmailMessages({ query: "in:sent", maxResults });
  const known = new Map(recipients);
  const unknown = ids.filter((id) => !known.has(id));
  for (const { id, payload } of await getMessagesMetadata(unknown, {}, ["To", "Cc"])) {
    known.set(
      id,
      ["To", "Cc"].map((name) => headerValue(payload?.headers, name)),
    );
  }
  recipients = new Map(ids.map((id) => [id, known.get(id) ?? []]));
  return [...recipients.values()].flat();
}

export function forgetRecipients(): void {
  recipients = new Map();
}
