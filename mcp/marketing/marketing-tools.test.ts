/*
 * Tests the marketing tools from the outside, through the same answer method that the server
 * calls. Each test therefore covers input validation, the calculation and the conversion to JSON
 * together. The expected values pin exact thresholds, rounding, order and much of the wording that
 * an agent reads, so a change to a message or a limit can fail here.
 */
import { describe, expect, it } from "vitest";
import { adsBudgetSplit } from "./ads-budget-split.js";
import { contentCounts } from "./content-counts.js";
import { emailHtmlCheck } from "./email-html-check.js";
import { emailPlanVolume } from "./email-plan-volume.js";
import type { MarketingTool } from "./marketing-tool.js";
import { socialCopyCheck } from "./social-copy-check.js";
import { socialSchedule } from "./social-schedule.js";

/**
 * Parses the JSON again, so the tests see what an agent would receive. An error from validation or
 * from the tool itself passes through to the test.
 */
const ask = (tool: MarketingTool, args: object) => JSON.parse(tool.answer(args));

describe("ads_budget_split", () => {
  const split = (monthlyBudget: number, ...consider: string[]) =>
    ask(adsBudgetSplit, { monthlyBudget, consider });

  it("drops platforms that the budget can't pay for", () => {
    // The budget would pay for LinkedIn alone, but not for both, and the platform with the highest
    // minimum goes first.
    const reason =
      "LinkedIn needs about $3,000 a month to learn anything. Funding it here would leave everything else below its own floor.";
    expect(split(3_000, "google-search", "linkedin")).toEqual({
      funded: [{ platform: "google-search", monthly: 3_000, share: 1 }],
      dropped: [{ platform: "linkedin", reason }],
      impossible: false,
      neededForAll: 4_000,
      allocation: [{ platform: "google-search", label: "Google Search", monthly: 3_000, share: 1 }],
      droppedLabelled: [{ platform: "linkedin", label: "LinkedIn", reason }],
      reviewWeeks: 2,
      warning: null,
    });
  });

  it("divides the budget in proportion to the minimums, to the last dollar", () => {
    // The platforms are named out of order on purpose: the result is sorted by minimum. The
    // rounded amounts add up to 10,000, so Performance Max, the largest, gets the remaining
    // dollar.
    const { funded, reviewWeeks } = split(10_001, "meta", "google-pmax", "google-shopping", "google-search");
    expect(funded).toEqual([
      { platform: "google-shopping", monthly: 1_200, share: 1_200 / 10_001 },
      { platform: "google-search", monthly: 1_600, share: 1_600 / 10_001 },
      { platform: "meta", monthly: 2_400, share: 2_400 / 10_001 },
      { platform: "google-pmax", monthly: 4_801, share: 4_801 / 10_001 },
    ]);
    // The slowest funded platform decides, which is Performance Max with 6 weeks.
    expect(reviewWeeks).toBe(6);
  });

  it("says what is impossible, and what only creates demand", () => {
    const { dropped, impossible, reviewWeeks } = split(500, "google-search", "meta");
    // The loop drops Meta and then Google Search. The reason for the whole plan is put in front of
    // them, under the cheapest platform, which is why Google Search appears twice.
    expect(dropped.map(({ platform }: { platform: string }) => platform)).toEqual([
      "google-search",
      "meta",
      "google-search",
    ]);
    expect(dropped[0].reason).toBe(
      "$500 a month does not reach the floor for any of these. Google Search is the cheapest at about $1,000.",
    );
    expect([impossible, reviewWeeks]).toEqual([true, 0]);
    // A budget of zero and an empty list of platforms both end without any reasons, yet still
    // count as impossible.
    for (const nothing of [split(0, "meta"), split(500)]) {
      expect(nothing).toMatchObject({ funded: [], dropped: [], impossible: true, warning: null });
    }
    expect(split(2_000, "meta").warning).toMatch(/^Every platform here creates demand/);
    // Validation refuses the duplicate before the budget is looked at.
    expect(() => split(1, "meta", "meta")).toThrow("Invalid input. consider: Name each platform once.");
  });
});

describe("social_schedule", () => {
  const plan = (weeks: number, ...cadence: [string, number][]) =>
    ask(socialSchedule, {
      weeks,
      cadence: cadence.map(([channel, perWeek]) => ({ channel, perWeek })),
    });

  // Up to five posts are spread over days 0 to 4, and more over days 0 to 6. Six posts fall on 0,
  // 1.2, 2.4, 3.6, 4.8 and 6, which round to 0, 1, 2, 4, 5 and 6. With nine, some days have to
  // repeat.
  it.each([
    [1, [0]],
    [2, [0, 4]],
    [5, [0, 1, 2, 3, 4]],
    [6, [0, 1, 2, 4, 5, 6]],
    [9, [0, 1, 2, 2, 3, 4, 5, 5, 6]],
  ])("spreads %i posts over a week", (perWeek, days) => {
    expect(plan(1, ["x", perWeek]).posts.map(({ day }: { day: number }) => day)).toEqual(days);
  });

  it("sorts the posts of all channels, and warns about too many", () => {
    // Posts on the same day are ordered by channel key, not by the order of the input. Threads has
    // no posts, so it is missing from perChannel. The four posts spelled out and twelve empty
    // objects make up the total of 2 + 12 + 2 = 16, because the length of the array has to match.
    expect(plan(2, ["x", 1], ["linkedin", 6], ["threads", 0], ["facebook", 1])).toMatchObject({
      posts: [
        { week: 1, day: 0, channel: "facebook" },
        { channel: "linkedin" },
        { channel: "x" },
        { day: 1 },
        ...Array(12).fill({}),
      ],
      totalPosts: 16,
      perChannel: [
        { channel: "x", perWeek: 1, total: 2 },
        { channel: "linkedin", perWeek: 6, total: 12 },
        { channel: "facebook", perWeek: 1, total: 2 },
      ],
      warnings: [
        "LinkedIn at 6 a week is more than the channel rewards. Past about 5, the same audience sees the client too often and engagement per post falls.",
      ],
    });
  });

  it("rejects a plan that nobody would follow", () => {
    // 21 posts a week for 6 weeks make 126, above the limit of 120.
    expect(() => plan(6, ["x", 21])).toThrow("126 posts. That is more than anybody reviews");
    expect(() => plan(6, ["x", 0])).toThrow("No posts. Every channel is set to zero a week");
    expect(() => plan(6, ["x", 1], ["x", 2])).toThrow("Invalid input. cadence: Name each channel once.");
  });
});

// The first text has 273 letters plus 9 characters of spaces and hashtags, so 282. In the Facebook
// text, only #日本 and #_d count, because a hashtag has to follow whitespace or start the text, and
// ##c fails on both of its signs. "Relink below" shows that the link rule needs a whole word, and
// "Click\nHERE" that it ignores case and crosses line breaks.
it.each([
  [
    "x",
    `${"a".repeat(273)} #a #b #c`,
    [
      "over-limit: 282 characters. X rejects anything over 280.",
      "too-many-hashtags: 3 hashtags in 280 characters.",
    ],
  ],
  ["linkedin", "", ["empty-hook: The post opens with a blank line. The first line is the hook."]],
  ["x", " \nHello", []],
  ["facebook", "a#b #日本 ##c\n#_d", ["too-many-hashtags: 2 hashtags. Facebook is not a hashtag platform."]],
  ["instagram", "Relink below. #a #b #c #d #e #f #g", []],
  [
    "instagram",
    "Click\nHERE",
    [
      "no-clickable-link: Instagram captions have no clickable link. Say 'link in bio', not 'below' or 'here'.",
    ],
  ],
])("social_copy_check finds on %s in %j", (channel, text, expected) => {
  const { findings } = ask(socialCopyCheck, { channel, text });
  const lines = findings.map(({ rule, detail }: Record<string, string>) => `${rule}: ${detail}`);
  expect(lines).toEqual(expected);
});

it("email_plan_volume counts e-mails, and warns about too many", () => {
  // Welcome is named twice to show that repeated flows add up: 3 + 2 + 3 = 8, and 17 with the 9
  // campaigns. A list of 499 is just below the limit of 500.
  const plan = { campaignsPerMonth: 9, months: 3, flows: ["welcome", "win-back", "welcome"], listSize: 499 };
  expect(ask(emailPlanVolume, plan)).toMatchObject({
    campaigns: 27,
    flowEmails: 8,
    worstCasePerSubscriberPerMonth: 17,
    warnings: [
      expect.stringMatching(/^9 campaigns a month is roughly two a week\./),
      expect.stringMatching(/could receive about 17 emails in one month\./),
      expect.stringMatching(/^A list of about 499 does not need 9 campaigns a month\./),
    ],
    flows: [{ flow: "welcome", label: "Welcome", emails: 3 }, { flow: "win-back" }, { flow: "welcome" }],
  });
  // 8 campaigns sit exactly on the limit, so the missing flows are the only thing to report.
  const calm = { campaignsPerMonth: 8, months: 1, flows: [] };
  expect(ask(emailPlanVolume, calm).warnings).toEqual([expect.stringMatching(/^No flows\./)]);
});

it("email_html_check reports a missing plain-text part last", () => {
  // The missing text part is an omitted argument, which the input schema allows, so it leads to a
  // finding and not to an error.
  expect(ask(emailHtmlCheck, { html: "<p>unsubscribe" })).toEqual({
    findings: [
      { rule: "email-no-color-scheme", detail: expect.any(String) },
      { rule: "email-no-plain-text", detail: expect.any(String) },
    ],
  });
});

// In the second text, "a.b" counts at the start and inside the brackets. It doesn't count in
// "a.bc" or "_a.b", where a letter or an underscore touches it, nor in "axb", because the dot is
// literal. The last case shows that words are split at whitespace alone, in any script.
it.each([
  ["C-3PO and c-3po", "c-3po", { words: 3, keyword: "c-3po", keywordCount: 2 }],
  ["a.b axb (a.b) a.bc _a.b", " a.b ", { words: 5, keyword: " a.b ", keywordCount: 2 }],
  [" \n ", " ", { words: 0, keyword: " ", keywordCount: 0 }],
  [" 日本 語\t", undefined, { words: 2 }],
])("content_counts reads %j", (text, keyword, expected) => {
  expect(ask(contentCounts, { text, keyword })).toEqual(expected);
});
