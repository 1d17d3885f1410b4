/*
 * Holds the rules for building an HTML e-mail as plain data, each with its reason, and checks no
 * mail itself. `htmlEmailRules` in writing-rules.ts turns the list into prompt text in the order
 * of the array, and `brandWritingRules` appends that text for the kind "email". Figures in the
 * texts come from `EMAIL_LIMITS`, which `lintEmailHtml` reads too, so the writer is told the same
 * size and font limits that the finished mail is measured against. A rule added here reaches the
 * prompt without further wiring, but the linter needs its own code to detect a breach.
 */
import { EMAIL_LIMITS } from "../email-limits.js";

/**
 * These values go into the rule texts once, when the module loads, so the texts are constants
 * afterwards. A changed limit changes the wording here and, for `maxBytes` and `minAnyPx`, also
 * what `lintEmailHtml` reports. The other limits are only told to the writer, and the linter
 * doesn't measure them. The size is shown as bytes divided by 1,000 and rounded, the same way the
 * linter does it: 99,600 bytes would read as 100KB in both. The comparison in the linter uses the
 * exact bytes, so a mail slightly over the limit can be reported with the same rounded figure.
 */
const { maxBytes, contentWidth, minBodyPx, minAnyPx, minTapPx, subjectChars, preheaderChars } = EMAIL_LIMITS;

/**
 * One entry of the list. The texts are written for a model or a person to read, and nothing parses
 * them, so the wording can change freely as long as it stays true to the limits.
 */
export interface EmailRenderRule {
  /**
   * Tells the entries apart within the list and must stay unique there. It isn't part of the
   * prompt, and it differs from the rule names in the linter's findings: "alt-text" here,
   * "email-img-no-alt" there.
   */
  id: string;
  /**
   * Becomes one bullet, "- " followed by this text. Keep it on a single line, because a line break
   * would end the bullet early and leave the rest looking like separate prompt text.
   */
  rule: string;
  /**
   * Printed on its own indented line below the rule, after "Why: ". It should therefore read as an
   * answer to that word, and also stay on a single line.
   */
  because: string;
}

/** Rules that make an HTML e-mail look as intended in every mail client. */
export const EMAIL_RENDER_RULES: readonly EmailRenderRule[] = [
  {
    id: "tables",
    rule: 'Lay out with tables, and put role="presentation" on every layout table.',
    because:
      "Outlook on Windows renders through Word, which has no usable floats or positioning. Without the role a screen reader reads the layout as data.",
  },
  {
    id: "no-modern-css",
    rule: "No flexbox, grid, positioning or floats for layout.",
    because:
      "The Word engine doesn't support them and other clients do so in part. The layout collapses to one column without warning.",
  },
  {
    id: "inline-css",
    rule: "Inline every style that matters. A style block is only an enhancement that may be discarded.",
    because: "Outlook ignores the head, and some Gmail contexts strip it.",
  },
  {
    id: "width",
    rule: `Content is ${contentWidth} pixels wide, inside a full-width outer table.`,
    because:
      "Wider content is cut off in a preview pane. The outer table carries the background colour from edge to edge.",
  },
  {
    id: "doctype",
    rule: 'HTML5 doctype, an html element with lang="en", and the VML namespace when Outlook needs it.',
    because:
      "The language picks a screen reader's voice. Without the namespace Outlook ignores the VML fallbacks.",
  },
  {
    id: "single-column",
    rule: "Prefer one column. Where columns are needed, they stack on mobile.",
    because:
      "About half of all mail is opened on phones, where side-by-side columns at 320 pixels are unreadable.",
  },
  {
    id: "size",
    rule: `Keep the HTML under ${Math.round(maxBytes / 1_000)}KB.`,
    because:
      "Gmail clips past that and hides the rest behind a link, usually with the unsubscribe. Heavier mail also scores worse with spam filters.",
  },
  {
    id: "images-off",
    rule: "The email makes sense with every image blocked.",
    because: "Many readers never load images. A mail of images alone arrives as a blank rectangle.",
  },
  {
    id: "alt-text",
    rule: "Alt text on every image. Decorative images get an empty alt, never a file name.",
    because:
      "With images off the alt text is the mail. An empty alt keeps a screen reader quiet on a spacer.",
  },
  {
    id: "image-bg",
    rule: "A background colour behind every image, which keeps text that is laid on it readable.",
    because:
      "Background images fail in several clients, and white text on a missing background is invisible.",
  },
  {
    id: "retina",
    rule: "Export images at twice the display size, and set the width in HTML.",
    because: "Phones have high-density screens. A single-density image looks soft.",
  },
  {
    id: "font-stack",
    rule: "A web-safe font stack with real fallbacks. A web font is an enhancement, never the design.",
    because: "Gmail loads no web fonts.",
  },
  {
    id: "font-size",
    rule: `Body text of at least ${minBodyPx} pixels, and nothing anywhere below ${minAnyPx}.`,
    because:
      "Smaller text is illegible on a phone, and some clients then scale the whole mail up and break the layout.",
  },
  {
    id: "real-text",
    rule: "Anything the reader must read, copy or click is HTML text, never text in an image.",
    because: "Reading without images, screen readers, translation and copying a discount code depend on it.",
  },
  {
    id: "bulletproof-button",
    rule: `Buttons are built from HTML and VML, not from images, with a tap target of at least ${minTapPx} by ${minTapPx} pixels.`,
    because: "An image button vanishes when images are blocked. A smaller target gets missed.",
  },
  {
    id: "contrast",
    rule: "WCAG AA contrast: 4.5:1 for body text, 3:1 for large text and the edges of buttons.",
    because: "Mail is read outdoors on phones, and by people with low vision.",
  },
  {
    id: "dark-meta",
    rule: 'Declare the color-scheme meta with "light dark", and supported-color-schemes.',
    because: "Without them a client inverts the mail as it likes.",
  },
  {
    id: "dark-invert",
    rule: "Assume that some clients invert the whole mail. Never rely on white staying white.",
    because:
      "Gmail on iOS, Outlook 2021 and Office 365 invert light and dark backgrounds alike, which also breaks dark themes made by hand.",
  },
  {
    id: "dark-logo",
    rule: "A dark logo on transparency gets a stroke, a glow or a solid plate.",
    because: "Inverted onto dark, a black transparent image disappears.",
  },
  {
    id: "no-pure-black",
    rule: "Avoid pure white on pure black.",
    because: "It is the harshest contrast, and the first thing that an inverting client makes worse.",
  },
  {
    id: "no-js",
    rule: "No scripts, forms, external stylesheets or iframes.",
    because: "They are stripped everywhere, and their presence raises a spam score.",
  },
  {
    id: "preheader",
    rule: `A real preheader, hidden in the body, under ${preheaderChars} characters.`,
    because: "Otherwise the inbox shows the first text it finds, usually the view-in-browser line.",
  },
  {
    id: "subject",
    rule: `A subject under ${subjectChars} characters, with what matters first.`,
    because: "A phone shows about that much.",
  },
  {
    id: "plain-text",
    rule: "Always a plain-text alternative that carries the same message.",
    because: "Clients and filters read it. Mail without a text part looks like spam.",
  },
  {
    id: "unsubscribe",
    rule: "A one-click unsubscribe and a postal address, as HTML text, never as an image.",
    because: "The law requires it. An unsubscribe that nobody finds becomes a spam complaint.",
  },
];
