/*
 * Turns one finished review into the texts that people read: a full Markdown report, a shorter
 * Markdown plan for the ads team, and an email in plain text and HTML. The builders are pure
 * functions of the review, so their order of calls doesn't matter. Names, findings and steps pass
 * through `outsideLine` before they are placed, and each format then adds its own escaping on top.
 * Both campaign tables take their order from `byCost`, so report and mail list the campaigns
 * alike.
 */
import { byCost } from "../../../../common/ads/evidence.js";
import { timesText, usDollars } from "../../../../common/ads/format.js";
import type { AdsReviewResult } from "../../../../common/ads/review.js";
import type { EmailDraft } from "../../../../common/mail/email-draft.js";
import { outsideLine } from "../../../../common/outside/words.js";

/**
 * The body begins with its own level-one heading, so the title is for use outside the text, such
 * as in a list.
 */
export interface AdsDocument {
  title: string;
  /** Markdown. */
  body: string;
}

/** Escapes a table cell. Otherwise a name with "|" would move the figures into the wrong columns. */
const cell = (text: string) => outsideLine(text).replaceAll("\\", "\\\\").replaceAll("|", "\\|");

/**
 * The number comes from the position, starting at 1: two steps "Pause A" and "Raise B" become "1.
 * Pause A" and "2. Raise B". An empty list gives no lines, so callers decide what to show then.
 */
const numbered = (steps: readonly string[]) => steps.map((step, at) => `${at + 1}. ${outsideLine(step)}`);

/** Writes the complete review as a document. */
export function buildReport(review: AdsReviewResult): AdsDocument {
  const { accountName, accountId, windows, lagWarning, recommendation, campaigns, changes } = review;
  const { primary, comparison } = windows;
  const name = outsideLine(accountName);
  const lines = [
    `# Google Ads review — ${name}`,
    "",
    `Account ${accountId} · ${primary.start} to ${primary.end}, against ${comparison.start} to ${comparison.end}.`,
    "",
  ];
  // An empty warning or recommendation drops its heading too. Each block ends with an empty
  // string, which becomes the blank line before the next heading.
  if (lagWarning) lines.push("## Read this first", "", lagWarning, "");
  if (recommendation) lines.push("## Recommendation", "", recommendation, "");
  if (campaigns.length > 0) lines.push("## Campaigns", "", ...campaignTable(review), "");
  // Unlike the sections around it, this one is written even when it is empty, so the reader learns
  // that nothing was changed.
  lines.push("## What changed", "");
  if (changes.length === 0) lines.push("No changes were recorded in the account over this window.");
  for (const { when, who, campaign, change, undoneAfter } of changes) {
    // An empty `undoneAfter` makes this an empty string, and the bullet then ends after the change
    // itself.
    const undone = undoneAfter && ` — **undone after ${outsideLine(undoneAfter)}**`;
    lines.push(
      `- ${outsideLine(when)} · ${outsideLine(who)} · ${outsideLine(campaign)}: ${outsideLine(change)}${undone}`,
    );
  }
  lines.push("");
  const { findings, planForAdsTeam } = review;
  if (findings.length > 0) {
    lines.push("## Findings", "", ...findings.map((finding) => `- ${outsideLine(finding)}`), "");
  }
  if (planForAdsTeam.length > 0) lines.push("## For the ads team", "", ...numbered(planForAdsTeam), "");
  return {
    title: `Google Ads review — ${name} — ${primary.start} to ${primary.end}`,
    body: lines.join("\n"),
  };
}

/**
 * Returns lines rather than text, so that `buildReport` can spread them between its own. The
 * caller leaves the section out when there are no campaigns.
 */
function campaignTable({ campaigns, blended, blendedIfPaused }: AdsReviewResult): string[] {
  const rows = byCost(campaigns).map(({ name, cost, conversionValue, roas }) => {
    return `| ${cell(name)} | ${usDollars(cost)} | ${usDollars(conversionValue)} | ${timesText(roas)} |`;
  });
  // Undefined when nothing is proposed for pausing; the sentence that uses it is left out in the
  // same case.
  const paused = blendedIfPaused?.paused.map(outsideLine).join(", ");
  // The empty string after the rows ends the table. Without it, Markdown would read the blended
  // figure as one more row.
  return [
    "| Campaign | Cost | Conversion value | ROAS |",
    "| --- | ---: | ---: | ---: |",
    ...rows,
    "",
    `Blended across the account: **${timesText(blended)}**.`,
    ...(blendedIfPaused
      ? ["", `Pausing ${paused} would take the account to **${timesText(blendedIfPaused.roas)}** blended.`]
      : []),
  ];
}

/** Writes only the changes to make, for the people who manage the ads. */
export function buildAdsTeamPlan(review: AdsReviewResult): AdsDocument {
  const { accountName, accountId, windows, lagWarning, planForAdsTeam } = review;
  const name = outsideLine(accountName);
  const { start, end } = windows.primary;
  // The sentence for an empty plan stays unnumbered, so it doesn't look like a step.
  const steps = planForAdsTeam.length > 0 ? numbered(planForAdsTeam) : ["No changes recommended this cycle."];
  const lines = [`# Ads changes — ${name} (${accountId})`, "", `Based on ${start} to ${end}.`, ""];
  // The blank line ends the quote. Without it, Markdown would draw the sentence for an empty plan
  // into the quoted warning.
  if (lagWarning) lines.push(`> ${lagWarning}`, "");
  return { title: `Ads changes — ${name}`, body: [...lines, ...steps].join("\n") };
}

/**
 * Limits the plain mail only: of six findings it lists the first five, while the report lists all
 * six.
 */
const SHOWN_FINDINGS = 5;

/**
 * Works out the name, lead and sign-off once and gives them to both bodies, so that the two
 * versions can't differ in them. The recipient isn't part of the result.
 */
export function buildReviewEmail(
  review: AdsReviewResult,
  signOff: string,
): Pick<EmailDraft, "subject" | "body"> & { bodyHtml: string } {
  const { start, end } = review.windows.primary;
  const name = outsideLine(review.accountName);
  // Takes the first sentence: the shortest text up to a full stop that is followed by white space.
  // "Pause Generic at 0.5. It loses money." gives "Pause Generic at 0.5.", because the stop inside
  // 0.5 is followed by a digit. The `s` flag lets the sentence run over line breaks. Without such
  // a stop, the whole recommendation is the lead.
  const lead = /^.*?\.(?=\s)/s.exec(review.recommendation)?.[0] ?? review.recommendation;
  // `||` and not `??`, because a missing recommendation arrives here as an empty string. Trimming
  // makes a sign-off of spaces count as none in both bodies.
  const mail = { name, lead: lead || `Reviewed ${start} to ${end}.`, signOff: signOff.trim() };
  return {
    subject: `${name} — Google Ads review, ${start} to ${end}`,
    body: plainMail(review, mail),
    bodyHtml: htmlMail(review, mail),
  };
}

/**
 * These parts are not yet escaped for HTML, so `htmlMail` has to escape each one. `lead` is never
 * empty, but `signOff` can be.
 */
interface MailParts {
  name: string;
  lead: string;
  signOff: string;
}

/**
 * Each optional block brings its blank line in front of it, so the mail doesn't end in empty lines
 * when blocks are missing.
 */
function plainMail(review: AdsReviewResult, { name, lead, signOff }: MailParts): string {
  const { windows, blended, campaigns, lagWarning, findings, planForAdsTeam } = review;
  const { start, end } = windows.primary;
  const lines = [`${name} — Google Ads, ${start} to ${end}`, "", lead, ""];
  lines.push(`Blended ROAS ${timesText(blended)} across ${campaigns.length} campaigns.`);
  if (lagWarning) lines.push("", lagWarning);
  if (findings.length > 0) {
    const shown = findings.slice(0, SHOWN_FINDINGS).map((finding) => `  - ${outsideLine(finding)}`);
    lines.push("", "What the numbers show:", ...shown);
  }
  if (planForAdsTeam.length > 0) {
    lines.push("", "Proposed changes:", ...numbered(planForAdsTeam).map((step) => `  ${step}`));
  }
  if (signOff) lines.push("", signOff);
  return lines.join("\n");
}

/**
 * "&" has to be replaced first. Otherwise "<" would become "&lt;" and then "&amp;lt;". Quotes stay
 * as they are, so use this for text between tags and not inside an attribute.
 */
const escaped = (text: string) =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

/**
 * Only the opening tag; whoever uses it adds the text and the closing tag. The style is inline
 * because many mail programs ignore style sheets.
 */
const HEADING = '<h3 style="color:#A41E22">';

/**
 * Shows the campaign table where the plain version lists findings. Text from the review is escaped
 * here, except for the table, whose cells `htmlTable` escapes itself.
 */
function htmlMail(review: AdsReviewResult, { name, lead, signOff }: MailParts): string {
  const { windows, blended, campaigns, lagWarning, planForAdsTeam } = review;
  const { primary, comparison } = windows;
  const lines = [
    `${HEADING}${escaped(name)} — Google Ads</h3>`,
    `<p>${escaped(`${primary.start} to ${primary.end}, against ${comparison.start} to ${comparison.end}.`)}</p>`,
    `<p>${escaped(lead)}</p>`,
  ];
  if (lagWarning) lines.push(`<p><em>${escaped(lagWarning)}</em></p>`);
  if (campaigns.length > 0) {
    lines.push(
      ...htmlTable(review),
      `<p>Blended across the account: <strong>${timesText(blended)}</strong>.</p>`,
    );
  }
  if (planForAdsTeam.length > 0) {
    // The `<ol>` supplies the numbers. With `numbered`, each step would show two.
    const steps = planForAdsTeam.map((step) => `<li>${escaped(outsideLine(step))}</li>`);
    lines.push(`${HEADING}Proposed changes</h3>`, "<ol>", ...steps, "</ol>");
  }
  if (signOff) lines.push(`<p>${escaped(signOff)}</p>`);
  return lines.join("\n");
}

function htmlTable({ campaigns }: AdsReviewResult): string[] {
  // Escapes each cell, so pass it plain text. The first column holds names and is aligned left;
  // the figures go right.
  const row = (cells: readonly string[], tag: "th" | "td") =>
    cells
      .map((text, at) => `<${tag} align="${at === 0 ? "left" : "right"}">${escaped(text)}</${tag}>`)
      .join("");
  return [
    '<table cellpadding="6" cellspacing="0" border="0" style="border-collapse:collapse">',
    `<tr style="background:#58595B;color:#ffffff">${row(["Campaign", "Cost", "Value", "ROAS"], "th")}</tr>`,
    ...byCost(campaigns).map(({ name, cost, conversionValue, roas }) => {
      // Uses `outsideLine` and not `cell`: "|" means nothing in HTML, and the backslashes would be
      // visible.
      const cells = [outsideLine(name), usDollars(cost), usDollars(conversionValue), timesText(roas)];
      return `<tr>${row(cells, "td")}</tr>`;
    }),
    "</table>",
  ];
}
