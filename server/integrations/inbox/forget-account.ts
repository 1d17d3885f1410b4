import { forgetKeptThreads } from "./kept-threads.js";
import { forgetRecipients } from "./known-contacts.js";
import { forgetUnreadCount } from "./unread-count.js";

/** Nothing of a mail account stays for who comes after its owner. */
export function forgetMailAccount(): void {
  forgetKeptThreads();
  forgetRecipients();
  forgetUnreadCount();
}
