/*
 * Writes the Markdown prompts for the agents that work on a prospect. The first prompt combines
 * fixed rules with the user's answers and the prospect's addresses, and becomes the text of its
 * card. The second is written after a build was measured and lists only what failed. Both are pure
 * functions of their input, so the same answers give the same text. The rule lists are part of the
 * prompts: editing a string here changes what later agents are told, but not cards that were
 * already created.
 */
import { type OutreachInput, type Prospect, previewUrl } from "./prospects.js";

/** What each card's agent leaves in its worktree. */
export const OUTREACH_DELIVERABLES: readonly string[] = [
  "01-competitive-analysis.md",
  "02-website-audit.md",
  "03-short-plan.md",
  "03b-leadgen-plan.md",
  "04-outreach-email.md",
  "README-handoff.md",
  "output/<slug>/ — the rebuilt site, plus findings.html, email-api.html, email-paste.html",
];

/**
 * The order counts. prospectBrief numbers the steps by their position, so the strings carry no
 * numbers, and moving one renumbers the rest.
 */
export const OUTREACH_STEPS: readonly string[] = [
  "**Audit the live site and the opportunity in it.** The owner can check each finding in a minute, and each ends on what it costs them, not on what is broken.",
  "**Rebuild the site.** Each finding is answered by a fix that is tied to it. That includes how the site works for a visitor, not only how it looks.",
  "**Plan how they get found.** Local SEO first, then generative engine optimisation. This is the point of the whole document.",
  "**Ask for one thing: a short call.** It is the easiest thing on the page.",
];

/**
 * Unlike the steps, these rules carry their ids in the text. Inserting or moving one doesn't
 * renumber the others, so a new rule needs an id of its own.
 */
const EVIDENCE_RULES: readonly string[] = [
  "**E-01** Look at the rendered page before you claim anything visual.",
  "**E-02** Never count HTML elements in the raw source. Count them in the real document after its scripts have run: forms, for one, are rendered by scripts.",
  "**E-03** Read attributes with a parser, not with pattern matching. An apostrophe in a company name broke that once.",
  "**E-04** Defeat the cache of the stylesheet, not only that of the page.",
  "**E-05** A narrow element is no defect by itself. Visually hidden text of one pixel is correct practice, and the natural width of an SVG is its view box.",
  "**E-06** A raw count is no finding. Report the number and what it counts.",
  "**E-07** Invent no numbers at all: no projected traffic, lead counts, search volumes, percentages or ranking guarantees. Where there is no measured figure, describe the mechanism. Every recommendation traces back to a finding of your own audit, or it is cut.",
];

/**
 * Printed in a section apart from the evidence rules, since these are cases where the agent should
 * stop and ask instead of deciding.
 */
const STOP_RULES: readonly string[] = [
  "**S-01** Anything that the prospect has not published as readable text, such as facts from file names, metadata or script payloads, goes into the private email only and never on a public page. The same test holds for prices, volumes, names of staff and anything that may be under a confidentiality agreement.",
  "**S-02** Some findings are better said on the phone, such as what the prospect risks by using protected material that they have no rights to. Written by a stranger, that reads as a threat. Flag it; do not decide it.",
];

/** Returns the prompt for the agent of a prospect's card. */
export function prospectBrief(prospect: Prospect, input: OutreachInput): string {
  // Makes one bullet per entry. The entries must stay on one line each, because only the first
  // line would get the dash.
  const list = (lines: readonly string[]) => lines.map((line) => `- ${line}`).join("\n");
  // Pairs of heading and text, printed in this order. The user's answers are trimmed but not
  // checked: a blank sender would leave an empty bullet, so createBatch refuses blank answers
  // before it calls this.
  const sections: [heading: string, text: string][] = [
    [
      "What this is for",
      "The product is more customers, not a website. Some owners do not want a website, and they may be right; all of them want more work coming in. The rebuilt site is what makes lead generation possible. It is not the thing being sold.",
    ],
    [
      "The four steps, in this order",
      OUTREACH_STEPS.map((step, index) => `${index + 1}. ${step}`).join("\n"),
    ],
    [
      "Who this is from",
      list([
        `Sender (signs every email): ${input.sender.trim()}`,
        `Drafts are created in: ${input.mailbox.trim()}`,
        `Credibility hook (opens the email, and it is TRUE): ${input.credibilityHook.trim()}`,
        `Provenance line, every email footer and every published page: ${input.disclaimer.trim()}`,
      ]),
    ],
    [
      "Evidence rules — these decide whether the email survives the owner",
      `An owner who finds one wrong claim about their own site stops reading.\n\n${list(EVIDENCE_RULES)}`,
    ],
    ["Stop and ask — do not decide these alone", list(STOP_RULES)],
    ["Deliverables", list(OUTREACH_DELIVERABLES)],
    [
      "Do not publish",
      "Builders never publish. The operator republishes the whole batch in one sweep after each round, so that all sites move together. Build and measure.",
    ],
  ];
  return [
    `# ${prospect.host}`,
    `Live site: ${prospect.url}\nPublishes to: ${previewUrl(input.previewHost, prospect)}`,
    ...sections.map(([heading, text]) => `## ${heading}\n\n${text}`),
  ].join("\n\n");
}

/**
 * The measured result of one build. The host and the failures go into the brief, while the slug
 * and the card id only help correctionBriefs to label its result.
 */
export interface MeasuredBuild {
  slug: string;
  host: string;
  /**
   * Optional: a brief is written without it too, and the caller then has only the slug to go by.
   */
  cardId?: string | undefined;
  /**
   * Each entry is a finished sentence or measurement that is printed as it stands, not a code to
   * look up.
   */
  mobileFailures: string[];
  emailFailures: string[];
  other: string[];
}

/** Lists what an agent must correct in its build. Null if the build has no failures. */
export function correctionBrief(build: MeasuredBuild): string | null {
  // Joins the groups in a fixed order, mobile, email, other, and the brief doesn't show which
  // group a line came from. Blank lines are dropped, so a build whose lists hold nothing but
  // spaces counts as having no failures.
  const failures = [...build.mobileFailures, ...build.emailFailures, ...build.other].filter((line) =>
    line.trim(),
  );
  // Null instead of an empty brief lets correctionBriefs put the build among the skipped ones.
  if (failures.length === 0) return null;
  // Takes the heading from the host, as the first prompt does, so both name the prospect in the
  // same way. Each failure becomes a bullet between the introduction and the closing instructions.
  return [
    `# ${build.host} — corrections`,
    "These are measurements from this build, not a checklist. Each line is a number that the build returned and the rule that it breaks.",
    failures.map((line) => `- ${line}`).join("\n"),
    "Fix them, run the measurements again, and report the counts before and after in README-handoff.md. Do not publish: the operator republishes the whole batch in one sweep.",
  ].join("\n\n");
}
