/*
 * Opens a test server with a connected Google mailbox, to which tests can add mails. The account
 * comes first because the sandbox needs its `env`, and it is connected to the sandbox's data
 * folder before the server context is created. `receive` adds to the same `google.mails` that it
 * counts to choose the next id.
 */
import { defaultConfig } from "../../../common/records/default-config.js";
import type { MailMessage } from "../../../test/bench/google-mail.js";
import { openGoogleAccount, openSandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";

/** A server whose user has connected a mailbox. */
export async function openMailbox() {
  const google = await openGoogleAccount();
  const sandbox = openSandbox({ apply: true, env: google.env });
  google.connect(sandbox.dataDir);
  const ctx = createServerContext(defaultConfig());
  let minute = google.mails.length;
  return {
    google,
    sandbox,
    ctx,
    app: createAppCaller(ctx),
    /** Adds a thread's next message. The first one has the thread's own id. */
    receive(threadId: string, from: string, body: string, more: Partial<MailMessage> = {}): MailMessage {
      const count = google.mails.filter((mail) => mail.threadId === threadId).length;
      // The mails of thread "a" get the ids "a", "a-1" and "a-2".
      const id = count === 0 ? threadId : `${threadId}-${count}`;
      minute += 1;
      // Headers are merged one by one, so a test can replace the subject and keep the sender.
      const { headers, ...rest } = more;
      const mail: MailMessage = {
        id,
        threadId,
        at: Date.UTC(2026, 0, 5, 9, minute),
        body,
        labels: ["INBOX", "UNREAD"],
        headers: {
          From: from,
          To: google.emailAddress,
          Subject: `About ${threadId}`,
          "Message-ID": `<${id}@mail.example>`,
          ...headers,
        },
        ...rest,
      };
      google.mails.push(mail);
      return mail;
    },
  };
}

export type TestMailbox = Awaited<ReturnType<typeof openMailbox>>;
