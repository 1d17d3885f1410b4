/*
 * Builds the prompt text that tells a writer how an organization's texts must look and sound.
 * `brandWritingRules` puts a heading with the optional brand guide first, then the rules for the
 * kind of text, the identity, the common rules and the voice, and for e-mails the HTML rules at
 * the end. Rules that depend on a brand field are left out or worded neutrally if the field is
 * empty, so the prompt never contains gaps or "undefined". The functions keep no state and only
 * read the brand.
 */
import { brandName, describeColor, hasIdentity, type OrgBrand } from "../org-brand.js";
import { brandVoiceLines } from "./brand-voice.js";
import { EMAIL_RENDER_RULES } from "./email-render-rules.js";

export type WritingKind = "document" | "email" | "social" | "internal";

type Brand = Readonly<OrgBrand>;

/** Returns the organization's rules for a kind of text, as part of a prompt. */
export function brandWritingRules(kind: WritingKind = "document", { orgBrand }: { orgBrand: Brand }): string {
  const label = kind === "internal" ? "internal note" : kind;
  // Carries its own trailing space, so that a brand without an identity leaves no double space: "a
  // Acme email:" or "a email:".
  const owner = hasIdentity(orgBrand) ? `${brandName(orgBrand)} ` : "";
  const body = [
    `Produce this as a ${owner}${label}:`,
    ...KIND_RULES[kind](orgBrand).map((rule) => `- ${rule}`),
    ...identityRules(orgBrand).map((rule) => `- ${rule}`),
    ...COMMON_RULES.map((rule) => `- ${rule}`),
    ...brandVoiceLines(orgBrand.voice),
    ...(kind === "email" ? ["", htmlEmailRules()] : []),
  ];
  // A guide of blanks counts as not set. Any other guide goes in untrimmed, because leading spaces
  // can carry meaning in YAML.
  const guide = orgBrand.guideYaml?.trim() ? orgBrand.guideYaml : null;
  // The empty string at the end of the second form puts a blank line between the guide and the
  // rules, so that they don't read as part of the YAML.
  const head =
    guide === null
      ? ["BRANDING RULES (brand guide not set for this organization):"]
      : [`BRANDING RULES (from the ${owner}brand guide):`, guide, ""];
  return [...head, ...body].join("\n");
}

/** Returns the rules that decide whether an HTML e-mail renders correctly, as part of a prompt. */
export function htmlEmailRules(): string {
  return [
    "HTML EMAIL RULES (these decide whether it renders, not whether it is pretty):",
    ...EMAIL_RENDER_RULES.flatMap(({ rule, because }) => [`- ${rule}`, `    Why: ${because}`]),
  ].join("\n");
}

/**
 * The `Record` type makes the compiler demand an entry for every `WritingKind`. The entries return
 * bare sentences, and `brandWritingRules` adds the bullets.
 */
const KIND_RULES: Record<WritingKind, (brand: Brand) => string[]> = {
  document(brand) {
    const primary = describeColor(brand, "primary");
    const secondary = describeColor(brand, "secondary");
    // The colour rules have three outcomes: both colours give headings, subheadings and table
    // headers, a primary colour alone gives headings only, and a secondary colour alone gives
    // nothing.
    return [
      ...(brand.documentFont ? [`Body font ${brand.documentFont} throughout.`] : []),
      ...(primary && secondary
        ? [
            `Section headings in ${primary}; subheadings in ${secondary}.`,
            `Table headers bold, on a ${secondary} fill with white text.`,
          ]
        : []),
      ...(primary && !secondary ? [`Section headings in ${primary}.`] : []),
      ...(hasIdentity(brand) ? [`End with the ${brandName(brand)} footer.`] : []),
    ];
  },

  email(brand) {
    // Name the colours without the organization's name, which `describeColor` would add.
    const primary = colorAlone(brand.primaryColorName, brand.primaryColor);
    const secondary = colorAlone(brand.secondaryColorName, brand.secondaryColor);
    const noFills =
      "Mail clients strip background fills, so light text never sits on a coloured fill. Carry the branding in borders and in text on white.";
    // Built in any case, but used below only if both colours exist. Otherwise the sentence would
    // have holes where the colours belong.
    const tables = `Table headers are white, with dark bold text in ${secondary} and a bottom border in ${primary}.`;
    return [
      "Build from the canonical template. Never improvise a layout.",
      "Send both an HTML body and a plain-text body that matches it.",
      ...(primary ? [`Section headings are ${primary} H3. No larger heading, no other colour.`] : []),
      primary && secondary ? `${noFills} ${tables}` : noFills,
      "At most one status callout, one line, at the top.",
      hasIdentity(brand)
        ? `${brandName(brand)} footer last, first-name signature above it.`
        : "Footer last, first-name signature above it.",
    ];
  },

  social(brand) {
    // Null rather than an empty string, because the last rule falls back to "agency" with `??`,
    // which would let an empty string through.
    const name = hasIdentity(brand) ? brandName(brand) : null;
    return [
      "Written for the platform it posts to: its length and its conventions.",
      name
        ? `The client's voice, not ${name}'s. ${name} is not the author here.`
        : "The client's voice, not the agency's. The agency is not the author here.",
      `No ${name ?? "agency"} footer, signature or attribution.`,
    ];
  },

  // Needs nothing from the brand. The company name still reaches an internal note through
  // `identityRules`.
  internal: () => [
    "Written for a colleague, not a client. No cover page, no footer.",
    "The finding first. These are working notes rather than a deliverable.",
  ],
};

function identityRules(brand: Brand): string[] {
  const { companyName, nameNote, foundedYear, foundedNote } = brand;
  // Trimmed because the prompt demands the name "exactly as written here", and a stray blank would
  // end up before the comma. "Acme Tools Ltd " becomes "Acme Tools Ltd", and a note follows after
  // one space.
  const name = [companyName.trim(), nameNote].filter(Boolean).join(" ");
  // Reads "Founded undefined." without a year, but the check below then drops it. A note without a
  // year is dropped as well.
  const founded = [`Founded ${foundedYear}.`, foundedNote].filter(Boolean).join(" ");
  return [
    ...(hasIdentity(brand) ? [`Company name is ${name}, exactly as written here.`] : []),
    ...(foundedYear ? [founded] : []),
  ];
}

const COMMON_RULES = [
  "No em dashes anywhere.",
  "Structured or comparable data goes in a table, never as key-value pairs in prose.",
  "Paragraphs of 2 to 4 sentences, with visible space between them.",
  "Bullets for lists of 3 or more items.",
  "Headings, so that no section runs longer than a screen without one.",
  "Never a wall of text. Any block over 5 lines is broken up.",
];

/**
 * The colour decides: "Ocean" and "#003" give "Ocean #003", "#999" without a name gives "#999",
 * and a name without a colour gives an empty string, which callers treat as not set.
 */
const colorAlone = (name: string | undefined, color: string | undefined) =>
  color ? [name, color].filter(Boolean).join(" ") : "";
