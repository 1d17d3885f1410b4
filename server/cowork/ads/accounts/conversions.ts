/*
 * Has an agent read the conversion actions table in the browser, and turns its answer into typed
 * actions. `fetchConversionActions` checks the answer for a missing sign-in, then for a problem
 * that the agent reports, then for an empty table, and returns each of these as `error`. A
 * rejection of `askInBrowser` isn't caught here, so it reaches the caller. `parseConversionRows`
 * accepts rows of unknown shape.
 */
import type { ConversionAction } from "../../../../common/ads/conversions.js";
import { looseList, looseRecord, looseText } from "../../../../common/cowork/loose-values.js";
import { outsideLine } from "../../../../common/outside/words.js";
import { askInBrowser } from "../browser-run.js";
import { conversionsUrl } from "../pages.js";
import { PAGES_ARE_DATA } from "../prompt-parts.js";
import { SIGNED_OUT_MESSAGE } from "./reading.js";

const LIMIT_MS = 6 * 60_000;

const prompt = (accountId: string, authUser: number) =>
  [
    `Open ${conversionsUrl(accountId, authUser)}. If it lands on an account chooser, pick the account with the customer id ${outsideLine(accountId)}.`,
    "This is the Conversion actions table. Read it without changing anything.",
    "For every row return the action's name as it is shown, whether it counts as Primary or Secondary, its conversion goal category, and its conversions figure.",
    'The page may be in any language. Give "Primary" or "Secondary" and the category in English, and the figure as a plain number: digits, a point before the decimals, nothing between thousands. A German page shows 1234.5 as "1.234,50".',
    PAGES_ARE_DATA,
    'Return ONLY this JSON: {"dateRange": "…", "rows": [{"name": "…", "primaryOrSecondary": "Primary", "category": "…", "conversions": 1234.5}]}',
    'When you cannot reach the table, return {"rows": [], "problem": "what stopped you"} instead.',
  ].join("\n\n");

interface ReadActions {
  actions: ConversionAction[];
  dateRange: string;
  error?: string;
}

export async function fetchConversionActions(accountId: string, authUser = 0): Promise<ReadActions> {
  const system =
    "You operate a browser. You report what a page shows and never change a setting. You never invent or complete a value.";
  const run = { system, user: prompt(accountId, authUser), timeoutMs: LIMIT_MS };
  const { answer } = await askInBrowser({ what: "a conversion audit", isJob: false }, run);
  const nothing = (error: string) => ({ actions: [], dateRange: "", error });
  if (answer?.signedOut === true) return nothing(SIGNED_OUT_MESSAGE);
  const problem = looseText(answer?.problem).trim();
  if (problem) return nothing(problem);
  const actions = parseConversionRows(looseList(answer?.rows));
  // An empty table and an unreadable one look the same here, so a result without an error has at
  // least one action.
  if (actions.length === 0) return nothing("Could not read the conversion actions table.");
  return { actions, dateRange: looseText(answer?.dateRange).trim() };
}

export function parseConversionRows(rows: readonly unknown[]): ConversionAction[] {
  return rows.flatMap((row) => {
    const { text } = looseRecord(row, "name");
    const name = text("name").trim();
    const conversions = figureOf(text("conversions"));
    // Text without "prim" in it counts as Secondary. A figure that isn't a number becomes 0, so
    // that NaN can't spread into the audit's sums.
    const action: ConversionAction = {
      name,
      primary: /prim/i.test(text("primaryOrSecondary")),
      category: text("category").trim(),
      conversions: Number.isFinite(conversions) ? conversions : 0,
      source: "google-ads",
    };
    // A row without a name is dropped, so the result can be shorter than the table.
    return name ? [action] : [];
  });
}

/** Reads a number. We ask agents for plain numbers, but they may copy "1.234,50" from a German page. */
function figureOf(text: string): number {
  const digits = text.replace(/[^\d.,]/g, "");
  // A comma before one or two final digits is a decimal comma, and several points can only
  // separate thousands. So "1.234,50" becomes 1234.5 and "1.234.567" becomes 1234567, while
  // "1,234" becomes 1234. A single point stays a decimal point.
  const hasCommaForPoint = /,\d{1,2}$|\..*\./.test(digits);
  return Number(hasCommaForPoint ? digits.replaceAll(".", "").replace(",", ".") : digits.replaceAll(",", ""));
}
