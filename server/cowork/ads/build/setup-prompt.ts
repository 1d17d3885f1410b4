/*
 * Assembles the prompt with which the browser agent plans campaigns for an existing account. The
 * constants hold the fixed rules and the JSON shape of the answer; the functions add what the
 * request supplies and drop the sections for which it has nothing. Text from the request goes
 * through `outsideLine`, directly or by way of `lineWith`, before it enters the prompt. The result
 * is plain data: nothing here opens a browser or reads a file, so the house method has to be
 * passed in as text.
 */
import type { AdsKeywordRow } from "../../../../common/ads/setup-plan.js";
import { outsideLine } from "../../../../common/outside/words.js";
import type { AdsRun } from "../browser-run.js";
import { EVIDENCE_SHAPE, FOOTER_NOTE, lineWith, openAccount, PAGES_ARE_DATA } from "../prompt-parts.js";

export interface AdsSetupInput {
  accountId: string;
  /**
   * The position of the signed-in Google account in Google's own list; 0 is used if it is absent.
   */
  authUser?: number | undefined;
  /** What the client sells. */
  brief: string;
  site?: string | undefined;
  dailyBudget?: string | undefined;
  /**
   * Free text, as are the other amounts here. The agent itself compares it with the thresholds in
   * `STRUCTURE`, so no code depends on its format.
   */
  monthlyBudget?: string | undefined;
  /** One keyword per line. */
  targetKeywords?: string | undefined;
  competitors?: string | undefined;
  averageOrderValue?: string | undefined;
  targetCpa?: string | undefined;
  /**
   * Expected to be filtered already: the text above the table tells the agent that terms in the
   * organic top three were excluded, but nothing here removes them.
   */
  keywordData?: readonly AdsKeywordRow[] | undefined;
}

/** How the organization sets up ad accounts. `text` is null if no such instructions are installed. */
export interface HouseMethod {
  organization: string;
  text: string | null;
}

/**
 * Fifteen minutes, in milliseconds.
 */
const LIMIT_MS = 15 * 60_000;
/**
 * Caps the length of the prompt. Rows beyond this are counted in a closing line, not listed.
 */
const LISTED_KEYWORDS = 120;

const SYSTEM =
  "You are a senior paid-search strategist planning a build inside an account that already exists. You read what is running before you propose anything, and you never propose a campaign that competes with one already there. You justify every split in the structure by what it lets somebody bid differently on. When you cannot reach the account you say so and stop, rather than describing a typical build.";

/**
 * Serves both as the name by which the agent cites the method and as the tag around its text, so
 * the two can't drift apart.
 */
const METHOD_PATH = "references/house-method.md";

/**
 * Field names in backticks, here and in the rules below, have to match the keys in `SHAPE`; rename
 * them together. The warning about double counting matters because true sales of $1,000 would read
 * as $2,000, which makes the return look twice as good as it is.
 */
const EMPTY_ACCOUNT = `AN EMPTY ACCOUNT IS THE NORMAL CASE. It has no conversion rate, order value or ROAS of its own. Neither stop nor invent figures. Replace the missing history in this order:
1. The client's site. Read the actual product prices: their median picks the benchmark row (conversion rate, order value, acquisition-cost ceiling, ROAS floor). Read the landing pages too: a keyword with nowhere to send its traffic is not biddable.
2. Keyword Planner (Tools, Planning, Keyword Planner), which works on an empty account. Seed it three ways: with the client's keyword list, with the site's URLs, and with each competitor's domain. Take monthly searches, competition and the top-of-page bid range.
3. The account's own data, only where it exists and can be trusted.
Say in \`benchmarkBasis\` which benchmark you used. An account that double-counts purchases reports about twice the true value, so a break-even taken from account data has to be attributable.`;

const HYPOTHESIS =
  "THE CLIENT'S KEYWORDS ARE A HYPOTHESIS, NOT AN INSTRUCTION. Test each one, and say plainly when it fails. In a past case 249 search terms brought 1,307 impressions, 18 clicks and no conversions, because shoppers meant a different product. Rejected keywords go into `rejectedKeywords` with their reasons, and are as much of the deliverable as the kept ones.";

/**
 * For example, $30 a day at a $1 CPC buys 30 clicks; at a 2 percent conversion rate that is 0.6
 * sales, or $50 a sale, which is then held against the ceiling of the band.
 */
const ARITHMETIC =
  "EVERY VERDICT CARRIES ITS ARITHMETIC: the estimated CPC, then the clicks that the budget buys, then the expected conversions at the band's conversion rate, then the cost per sale against the band's acquisition-cost ceiling and the return against its ROAS floor. Judge at the conservative end of the band: low conversion rate, low order value. A keyword that clears the bar only on optimistic figures does not clear it.";

/**
 * The budget selects the campaign types, while the monthly purchase count selects the bidding
 * phase; the two are independent. An example for the Add to Cart value: if 10 percent of carts
 * become purchases of $80, the calculated value is $8, and the starting value is about $6.
 */
const STRUCTURE = `STRUCTURE
- The structure follows the monthly budget. Under $1,500: Focused Shopping plus Dynamic Search Ads. $1,500 to $4,000: that, or Performance Max, the latter only with rich creative (15 or more images, and video). $4,000 to $8,000: a multi-campaign split. Over $8,000: the rest is added. Say which rule applied.
- Phase before targets, by purchases a month. Under 30 a month is phase 1: Add to Cart is the primary action at a calculated value (the add-to-cart-to-purchase rate times the order value, started at about 75 percent of it), with Maximize Conversion Value and no target ROAS. Never make Add to Cart primary without a value.
- Phase the build: what to build at the current budget, and in \`budgetTiers\` what the next threshold unlocks and what it costs.
- Split a campaign only when that lets somebody bid differently.
- Give each campaign enough budget to gather conversions. When the budget cannot do that, propose fewer campaigns.
- Name any conflict with what is already running as a finding.`;

/**
 * The limit of 30 conversions is the same one that ends phase 1 in `STRUCTURE`, so change both
 * together.
 */
const FAULTS =
  "CHECK AND REPORT BEFORE PROPOSING: two purchase actions that are both Primary; a high-frequency, low-value action that is Primary while Purchase is Secondary; a target ROAS already set on an account below 30 conversions a month.";

/**
 * The answer is parsed by `readSetupPlan`, and its `evidence` shows which account was read. Kept
 * and rejected keywords share one row format and differ in `verdict`, so a rejected keyword still
 * carries its figures.
 */
const SHAPE = `{
  ${EVIDENCE_SHAPE},
  "benchmarkBasis": "account data, the price-band table with the band and the prices it came from, or figures given by the person asking",
  "priceBand": "the band and what it implies",
  "structure": "the approach that the budget selects, and the threshold rule",
  "phase": "1, 2 or 3, the monthly purchase count behind it, and whether a target ROAS is allowed yet",
  "keywords": [{"keyword": "…", "monthlySearches": 0, "estimatedCpc": 0, "competition": "…", "landingPage": "…", "matchType": "…", "verdict": "bid", "reason": "the arithmetic"}],
  "rejectedKeywords": [{"keyword": "…", "monthlySearches": 0, "estimatedCpc": 0, "competition": "…", "landingPage": "…", "matchType": "…", "verdict": "do not bid", "reason": "why, with the number"}],
  "budgetTiers": ["what the next threshold unlocks, and what it costs"],
  "conflicts": ["what would compete with a campaign that is already running"],
  "campaigns": [{"name": "…", "type": "Search, Shopping or Performance Max", "dailyBudget": "$30/day", "rationale": "…", "adGroups": [{"name": "…", "keywords": ["…"], "headlines": ["…"], "descriptions": ["…"]}]}],
  "conversionActions": ["what must be tracked before bidding properly"],
  "buildOrder": ["ordered steps that somebody can execute"],
  "notes": ["what the person should know before spending"]
}`;

/**
 * Orders the sections so that the agent first opens the right account and learns that page text is
 * data, then gets the client's facts, then the rules, and last the answer format. Optional
 * sections are spread as lists, so a missing one leaves no empty paragraph behind.
 */
export function buildSetupRun(input: AdsSetupInput, method: HouseMethod): AdsRun {
  const { accountId, authUser = 0 } = input;
  // Completes the sentence in `openAccount` that ends with "and", hence the lower case.
  const otherwise = "a plan against the wrong account's campaigns reads perfectly and fits nothing.";
  // Turns the one-per-line list into a single line: "red shoes", a blank line and "blue shoes"
  // become "red shoes, blue shoes". The lookbehind lets a match start only at the beginning of a
  // run of whitespace, so long runs are not scanned again from every position.
  const keywords = input.targetKeywords?.trim().replace(/(?<!\s)\s*\n\s*/g, ", ");
  const user = [
    `Plan a Google Ads build inside account ${outsideLine(accountId)}.`,
    openAccount(accountId, authUser, otherwise),
    PAGES_ARE_DATA,
    "READ BEFORE YOU PROPOSE: every existing campaign with its type, status, budget and recent spend; the conversion actions, and which of them are primary; anything that already bids on the queries to be targeted.",
    [
      `WHAT THEY SELL: ${outsideLine(input.brief)}`,
      ...lineWith(input.dailyBudget, (text) => `DAILY BUDGET: ${text}`),
      ...lineWith(input.monthlyBudget, (text) => `MONTHLY BUDGET: ${text}`),
      ...lineWith(input.site, (text) => `SITE: ${text} — read it for products, PRICES and landing pages.`),
      ...lineWith(keywords, (text) => `KEYWORDS THE CLIENT WANTS: ${text}`),
    ].join("\n"),
    ...keywordTable(input.keywordData ?? []),
    ...lineWith(input.competitors, (text) => `COMPETITORS: ${text}`),
    ...lineWith(input.averageOrderValue, (text) => `AVERAGE ORDER VALUE (given): ${text}`),
    ...lineWith(input.targetCpa, (text) => `TARGET CPA (given): ${text}`),
    ...houseMethod(method),
    EMPTY_ACCOUNT,
    HYPOTHESIS,
    ARITHMETIC,
    STRUCTURE,
    FAULTS,
    `Return ONLY this JSON:\n${SHAPE}`,
    FOOTER_NOTE,
    'When you cannot reach the account, return {"evidence":null} and nothing else.',
  ].join("\n\n");
  return { system: SYSTEM, user, timeoutMs: LIMIT_MS };
}

function houseMethod({ organization, text }: HouseMethod): string[] {
  // Null, empty and blank text are treated alike: the prompt then doesn't mention a house method
  // at all, rather than pointing to an empty one.
  if (!text?.trim()) return [];
  return [
    `Follow ${outsideLine(organization)}'s house method. It stands below under its name, \`${METHOD_PATH}\`. Read it before you plan, and cite it where a recommendation rests on it: a client who asks why a daily budget was chosen should get the reasoning, not a number.`,
    `<${METHOD_PATH}>\n${text.trim()}\n</${METHOD_PATH}>`,
  ];
}

/**
 * Lists the first rows in the order given, without sorting, so the caller decides which keywords
 * survive the cap. With no rows the whole section disappears, including the advice to skip Keyword
 * Planner.
 */
function keywordTable(rows: readonly AdsKeywordRow[]): string[] {
  if (rows.length === 0) return [];
  // Only null becomes "-". A figure of 0 is still printed as 0, so the agent can tell "none" from
  // "not known".
  const or = (value: number | null, text: (value: number) => string) => (value === null ? "-" : text(value));
  const lines = rows.slice(0, LISTED_KEYWORDS).map(({ keyword, volume, cpc, organicPosition, bucket }) => {
    const [searches, price] = [or(volume, String), or(cpc, (value) => value.toFixed(2))];
    const position = or(organicPosition, String);
    return `  ${outsideLine(keyword)} | ${searches}/mo | $${price} | organic ${position} | ${outsideLine(bucket)}`;
  });
  // With 150 rows this is 30. It is zero or negative when all rows fit, and the closing line is
  // then omitted.
  const more = rows.length - LISTED_KEYWORDS;
  return [
    [
      "THE CLIENT'S OWN KEYWORD EXPORT already carries volume and CPC. Do not go to Keyword Planner for these keywords; spend the time on the account and the site.",
      'The columns are keyword, monthly volume, CPC, organic position ("-" means that the site does not rank) and triage label. An organic gap, a commercial term with real volume that the site cannot reach otherwise, is the strongest signal and should lead the build. A term already in the organic top three was excluded: paying for a click already earned is a decision for a person.',
      ...lines,
      ...(more > 0 ? [`  …and ${more} more, already filtered the same way.`] : []),
    ].join("\n"),
  ];
}
