import { parseJson } from "../../common/json.js";
import type { ClientEmail } from "../../common/mail/client-email.js";
import { counted } from "../kit/counted.js";
import { errorSentence } from "../kit/error-sentence.js";
import { longCall, server } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { pageCache } from "../shell/page-cache.js";
import { runOnceAtATime } from "../shell/under-way.js";
import { dropUnsentTexts } from "../shell/unsent-text.js";

/** Returns the addresses of the recipients. Empty if the stored text isn't a list. */
export function recipientsOf({ recipients }: Pick<ClientEmail, "recipients">): string[] {
  const list = parseJson(recipients);
  return Array.isArray(list) ? list.map(String) : [];
}

/** Returns the key that a changed subject is stored under until the e-mail is sent. */
export const unsentSubjectKey = (id: string) => `client email ${id} `;

/**
 * Returns the name under which sending or dismissing an e-mail is tracked, because that can take a minute and continues
 * when the user leaves the screen.
 */
export const workName = (work: "send" | "dismiss", id: string) => `${work} client email ${id}`;

export function sendEmail(id: string, subject: string, onDone: () => void): Promise<unknown> {
  return change("send", id, "Couldn't send that", async () => {
    const { sent, failed } = await server.notify.send.mutate({ id, subject }, longCall);
    if (failed > 0) showToast(`Sent to ${sent}, failed for ${failed}. Still queued.`, "error");
    else showToast(`Sent to ${counted(sent, "person", "people")}.`, "success");
    onDone();
  });
}

export function dismissEmail(id: string, onDone: () => void): Promise<unknown> {
  return change("dismiss", id, "Couldn't dismiss that", async () => {
    await server.notify.dismiss.mutate({ id });
    showToast("Dismissed.", "success");
    onDone();
  });
}

function change(
  work: "send" | "dismiss",
  id: string,
  failureText: string,
  call: () => Promise<void>,
): Promise<unknown> {
  return runOnceAtATime(workName(work, id), async () => {
    try {
      await call();
      dropUnsentTexts(unsentSubjectKey(id));
    } catch (error) {
      showToast(errorSentence(error, failureText), "error");
    }
    // Read the queue again even after a failure, because the e-mail may have been sent anyway.
    await pageCache.notify.queue.invalidate();
  });
}
