import { isEmailAddress } from "../../../../common/mail/is-email-address.js";
import { askInBrowser } from "../browser-run.js";
import { accountChooserUrl } from "../pages.js";
import { linesPrompt, READER_SYSTEM, readLines, SIGNED_OUT_MESSAGE } from "./reading.js";

/** A Google account that is signed in to the browser. */
export interface GoogleIdentity {
  email: string;
  /** The account's position in Google's own list. Google's pages take it as a parameter. */
  authUser: number;
}

const LIMIT_MS = 4 * 60_000;

const prompt = () =>
  linesPrompt(
    `Open ${accountChooserUrl()} and wait for it to render. It lists the Google accounts that are signed in to this browser.`,
    "Return the page's visible text, one entry per line, in the order shown: the order is used as an index. Do not summarise, reorder or clean it.",
    "When the page skips the list because only one account is signed in, return that account's address from wherever the page shows it.",
  );

export async function fetchIdentities(): Promise<{ identities: GoogleIdentity[]; error?: string }> {
  const run = { system: READER_SYSTEM, user: prompt(), timeoutMs: LIMIT_MS };
  const { answer } = await askInBrowser({ what: "the list of Google accounts", isJob: false }, run);
  if (answer?.signedOut === true) return { identities: [], error: SIGNED_OUT_MESSAGE };
  const lines = readLines(answer?.lines);
  const identities = parseIdentityList(lines);
  if (identities.length > 0) return { identities };
  const isSignIn = lines.some((line) => /google account|email or phone|another account/i.test(line));
  return { identities, error: isSignIn ? SIGNED_OUT_MESSAGE : "Could not read the Google account list." };
}

/**
 * Reads the accounts from the lines of Google's page. Only email addresses count, because all other lines belong to the
 * page around the list.
 */
export function parseIdentityList(lines: readonly string[]): GoogleIdentity[] {
  const emails = lines.map((line) => line.trim().toLowerCase()).filter(isEmailAddress);
  return [...new Set(emails)].map((email, authUser) => ({ email, authUser }));
}
