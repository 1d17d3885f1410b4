/*
 * Builds the part of a prompt that tells an agent what to create for each type of design. A caller
 * looks up the type in `deliverables` and passes the output folder, which is put into each path.
 * Most types are a single paragraph ending in the shared sentence `STATIC`; the email adds a list
 * of rules below its paragraph. Both records are keyed by `BuildType`, so a new type doesn't
 * compile until it has a label and deliverables.
 */
import type { BuildType } from "../../../common/designs/brief.js";

/** What prompts call each type of design. */
export const BUILD_TYPE_LABELS: Record<BuildType, string> = {
  website: "website",
  landing: "landing page",
  presentation: "presentation",
  styleguide: "brand style guide",
  email: "campaign email",
};

/**
 * Shared by all types, so a change here changes every prompt.
 */
const STATIC =
  "Everything is self-contained static HTML without a build step, so that the folder can be published as it is.";

/** The part of the prompt that says which files the agent has to create in the design's folder. */
export const deliverables: Record<BuildType, (out: string) => string> = {
  // `out` is expected without a slash at its end, because the text adds one: `output` gives
  // `output/index.html`. This is the only type with several pages, so it names each file.
  website: (out) =>
    `Deliverables: build a full multi-page website as HTML with Tailwind from a CDN, in ${out}/: home at ${out}/index.html, About at ${out}/about.html, Services at ${out}/services.html and Contact at ${out}/contact.html. All pages share one design system (the same navigation, typography, colour system, spacing and motion) and link to each other. ${STATIC}`,
  landing: (out) =>
    `Deliverables: build one focused landing page at \`${out}/index.html\`, as HTML with Tailwind from a CDN: a strong hero, value propositions, features or benefits, social proof, a prominent primary call to action and a footer. ${STATIC}`,
  presentation: (out) =>
    `Deliverables: build a branded HTML slide deck at \`${out}/index.html\`: full-viewport slides, arrow-key navigation, and about 8 to 12 slides that tell the brand's story (cover, problem, solution, offering, proof, closing call to action). ${STATIC}`,
  styleguide: (out) =>
    `Deliverables: build a brand style guide at \`${out}/index.html\` that documents the design system: the palette with hex values, typography and type scale, logo usage, core components (buttons, cards, forms), spacing and brand voice. ${STATIC}`,
  // Gives one line for the introduction and one for each rule, 14 in all. `campaignEmail` and
  // `EMAIL_RULES` are declared further down, which works because this function runs only when it
  // is called, after the module has loaded.
  email: (out) => [campaignEmail(out), ...EMAIL_RULES.map((rule) => `- ${rule}`)].join("\n"),
};

/**
 * Ends with a colon because the rules follow directly on the next line.
 */
const campaignEmail = (out: string) =>
  `Deliverables: build one marketing campaign email for the client's own list: \`${out}/index.html\`, plus a plain-text alternative with the same message at \`${out}/index.txt\`. Carry the client's brand into the inbox (palette, type hierarchy, spacing rhythm, voice); it is not a stock template. ${STATIC} Follow these rules:`;

/**
 * Each entry becomes one list item, so it has to stay on a single line. The order here is the
 * order in the prompt.
 */
const EMAIL_RULES = [
  'Lay it out with tables that have `role="presentation"`. No flexbox, grid, positioning or floats.',
  "All CSS is inline. A style block holds only media queries and dark-mode rules.",
  "The content is at most 600px wide and centred on a full-bleed background table, with a single column under 480px.",
  "Use a web-safe font stack whose first fallback expresses the brand, and name the DNA typeface that it stands in for.",
  "Buttons are bulletproof: a padded table cell with a background colour and a link, plus a fallback for Outlook.",
  "Every image has an absolute https URL, an explicit width, `display:block` and real alt text. The email still reads and sells with images off.",
  "Mind dark mode: `color-scheme`, `supported-color-schemes` and a `prefers-color-scheme: dark` media query.",
  "A hidden preheader of 35 to 90 characters comes first in the body and continues the subject line.",
  "Use sender-neutral placeholders in double square brackets: `[[FIRST_NAME]]`, `[[UNSUBSCRIBE_URL]]`, `[[VIEW_IN_BROWSER_URL]]`, `[[COMPANY_ADDRESS]]`, `[[PREFERENCES_URL]]`. The copy reads well when a value is missing.",
  'Mark every editable region `data-editable="<name>"`, for example `hero_headline`, `body_copy`, `cta`.',
  "The footer holds the unsubscribe link, the postal address and the view-in-browser link, styled to the DNA.",
  "At the top of the file, an HTML comment gives the suggested subject line, the preheader and a table that maps the placeholders to the tokens of the major email services.",
  "One subject, one message, one primary call to action.",
];
