import { isCustomerId } from "../../../../common/ads/customer-id.js";
import { isEmailAddress } from "../../../../common/mail/is-email-address.js";
import { askInBrowser } from "../browser-run.js";
import { adsHost, selectAccountUrl } from "../pages.js";
import { linesPrompt, READER_SYSTEM, readLines, SIGNED_OUT_MESSAGE } from "./reading.js";

export interface AdsAccount {
  id: string;
  name: string;
  /** Whether the account only manages other accounts and runs no campaigns itself. */
  manager: boolean;
  /** Also true for closed accounts. */
  cancelled: boolean;
}

const LIMIT_MS = 4 * 60_000;

const prompt = (authUser: number) =>
  linesPrompt(
    `Open ${selectAccountUrl(authUser)} and wait for the list to render. The \`authuser\` parameter picks which signed-in Google account's Ads accounts are listed, so read the page as it comes back and do not switch account.`,
    "Return the page's visible text, one entry per line, in the order shown. Do not summarise or clean it: names and customer ids are parsed from it exactly as written.",
  );

export async function fetchAccounts(authUser = 0): Promise<{ accounts: AdsAccount[]; error?: string }> {
  const run = { system: READER_SYSTEM, user: prompt(authUser), timeoutMs: LIMIT_MS };
  const { answer } = await askInBrowser({ what: "the list of Ads accounts", isJob: false }, run);
  if (answer?.signedOut === true) return { accounts: [], error: SIGNED_OUT_MESSAGE };
  const lines = readLines(answer?.lines);
  const accounts = sortForPicker(parseAccountList(lines));
  // Accept an empty list only if the page was really Google's, and not, for example, the sign-in page of a network.
  if (accounts.length > 0 || lines.some(isOfTheList)) return { accounts };
  const error = `Could not read the Google Ads account list. Check that the browser can reach ${adsHost()}.`;
  return { accounts: [], error };
}

const NOISE = new Set([
  "select a google ads account",
  "search for account name or cid",
  "new google ads account",
  "switch google account",
  "manager",
  "(cancelled)",
  "(closed)",
  "google ads",
]);

const isOfTheList = (line: string) => NOISE.has(line.toLowerCase());

const UNNAMED = "(unnamed account)";

/**
 * Reads the accounts from the lines of Google's list. Each account ends with its customer id, after its name and type.
 */
export function parseAccountList(lines: readonly string[]): AdsAccount[] {
  const accounts: AdsAccount[] = [];
  let pending: string[] = [];
  for (const line of lines.map((text) => text.trim()).filter(Boolean)) {
    if (!isCustomerId(line)) {
      pending.push(line);
      continue;
    }
    const words = pending.map((text) => text.toLowerCase());
    const name = pending.filter((text) => !NOISE.has(text.toLowerCase()) && !isEmailAddress(text)).join(" ");
    accounts.push({
      id: line,
      name: name || UNNAMED,
      manager: words.includes("manager"),
      cancelled: words.includes("(cancelled)") || words.includes("(closed)"),
    });
    pending = [];
  }
  return accounts;
}

/** Puts accounts that run campaigns first, then manager accounts, then cancelled ones. */
export function sortForPicker(accounts: readonly AdsAccount[]): AdsAccount[] {
  const rank = ({ manager, cancelled }: AdsAccount) => (cancelled ? 2 : manager ? 1 : 0);
  return accounts.toSorted((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
}
