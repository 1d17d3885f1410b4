import { parseAddressList } from "../../mail/address-list.js";

const ROBOTS = /^(?:no[-_.]?reply|do[-_.]?not[-_.]?reply|mailer-daemon|postmaster)$/i;

/** Returns a header's value, whatever the case of its name. Empty if there is none. */
export function headerOf(headers: Readonly<Record<string, string>>, name: string): string {
  const wanted = name.toLowerCase();
  return (
    Object.entries(headers)
      .find(([each]) => each.toLowerCase() === wanted)?.[1]
      .trim() ?? ""
  );
}

/** Checks whether a mail is a newsletter, a notification or the like, which nobody answers. */
export function isAutomatedMessage(headers: Readonly<Record<string, string>>, from: string): boolean {
  return (
    headerOf(headers, "List-Unsubscribe") !== "" ||
    !["", "no"].includes(headerOf(headers, "Auto-Submitted").toLowerCase()) ||
    /^(?:bulk|list|junk)$/i.test(headerOf(headers, "Precedence")) ||
    ROBOTS.test(parseAddressList(from)[0]?.email.split("@")[0] ?? "")
  );
}
