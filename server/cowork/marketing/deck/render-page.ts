import type { PlanOutput } from "../../../../common/cowork/plans/marketing-plan.js";
import type { Presentation } from "../../../../common/cowork/plans/presentation.js";
import { type Content, html, verbatim } from "../markup.js";
import { deckScripts } from "./deck-scripts.js";
import { renderPlanSections } from "./sections/render-sections.js";
import { pageStyle } from "./style/page-style.js";
import { FONT_HOSTS, typefaceStylesheet } from "./style/typefaces.js";

/** Returns the presentation of a plan as a single page, which only loads typefaces, pictures and films. */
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
  /** Additional rules for the style sheet. */
  style?: string;
  /** Inserted after the style sheet. */
  head?: Content;
  /** Run after the scripts of the presentation. */
  scripts?: readonly string[];
}

/**
 * Renders a page. The typefaces come last, because browsers show nothing that follows a style sheet until it has
 * loaded. Printing waits until the whole page has loaded, so it has the typefaces.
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
