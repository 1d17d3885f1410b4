import type { PlanOutput } from "../../../../common/cowork/plans/marketing-plan.js";
import type { Presentation } from "../../../../common/cowork/plans/presentation.js";
import { type Content, html, verbatim } from "../markup.js";
import { deckScripts } from "./deck-scripts.js";
import { renderPlanSections } from "./sections/render-sections.js";
import { pageStyle } from "./style/page-style.js";
import { FONT_HOSTS, typefaceStylesheet } from "./style/typefaces.js";

/** The presentation of a plan: one page that needs nothing but its typefaces, pictures and films. */
export function renderPresentationPage(plan: PlanOutput, look: Presentation): string {
  return renderPage({
    title: plan.title,
    look,
    body: renderPlanSections(plan, look.dna, look.choices.depth),
  });
}

export interface Page {
  title: string;
  look: Presentation;
  body: Content;
  /** More rules for the style sheet. */
  style?: string;
  /** Stands behind the style sheet. */
  head?: Content;
  /** Run after those of the deck. */
  scripts?: readonly string[];
}

/**
 * Browsers draw nothing that stands behind a style sheet which has not come. The typefaces may take for ever, so they are
 * last. Whoever prints the page waits until it has loaded, and has them.
 */
export function renderPage({ title, look, body, style, head, scripts = [] }: Page): string {
  const { dna, choices } = look;
  const running = [deckScripts(dna, choices), ...scripts].map(
    (script) => html`<script>${verbatim(script)}</script>\n`,
  );
  return html`<!doctype html>
<html lang="en" class="no-js" data-template="scroll-deck">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
<title>${title}</title>
<link rel="preconnect" href="${FONT_HOSTS.styles}">
<link rel="preconnect" href="${FONT_HOSTS.files}" crossorigin>
<style>${verbatim(pageStyle(dna, style))}</style>${head}
</head>
<body data-format="${choices.format}" data-template="scroll-deck">
${body}
${running}<link rel="stylesheet" href="${typefaceStylesheet(dna.typePairing)}">
</body>
</html>
`.text;
}
