import { forgetKeptThreads } from "./kept-threads.js";
import { forgetRecipients } from "./known-contacts.js";
import { forgetUnreadCount } from "./unread-count.js";

/** Forgets everything about a mail account, because another user may sign in next. */
export function forgetMailAccount(): void {
  forgetKeptThreads();
  forgetRecipients();
  forgetUnreadCount();
}
