import type { PresentationDna } from "../../../../../common/cowork/plans/presentation.js";
import { type Content, html, type Markup } from "../../markup.js";

export type SlideMode = "dark" | "light" | "tint";

/** Returns the colour mode of the slide at an index. Each look alternates them in its own way. */
export function slideMode(colorMode: PresentationDna["colorMode"], index: number): SlideMode {
  if (index === 0) return "dark";
  if (colorMode === "dark-led") return index % 3 === 2 ? "tint" : "dark";
  if (colorMode === "alternating") return index % 2 === 1 ? "light" : "tint";
  return index % 3 === 0 ? "tint" : "light";
}

/** The look of the presentation, and the section's index in it. */
export interface SlideContext {
  dna: PresentationDna;
  index: number;
}

interface Slide {
  /** The name that the style sheet and the scripts use. */
  name: string;
  title: string;
  label?: Content;
  lead?: Content;
  /** Whether the slide contains only text. Some layouts centre that. */
  isProse?: boolean;
}

export function slide(
  { dna, index }: SlideContext,
  { name, title, label, lead, isProse }: Slide,
  body: Content,
): Markup {
  return html`<section class="slide" data-section="${name}" data-mode="${slideMode(dna.colorMode, index)}" data-layout="${dna.layoutSystem}"${isProse && html` data-prose`}><div class="slide-inner reveal" data-motion="${dna.motionStyle}">${label && html`<p class="section-index mono">${label}</p>`}<h2 class="section-title">${title}</h2>${lead && html`<p class="lead">${lead}</p>`}${body}</div></section>`;
}

export function list(items: readonly string[], style = "bullets"): Content {
  return items.length > 0 && html`<ul class="${style}">${items.map((item) => html`<li>${item}</li>`)}</ul>`;
}

/** Renders a label with its value. Renders nothing if the value is empty. */
export function labelled(label: string, value: Content): Content {
  const isEmpty = !value || (Array.isArray(value) && value.length === 0);
  return !isEmpty && html`<div class="labelled"><p class="label mono">${label}</p>${value}</div>`;
}

export function runningNumber(index: number): string {
  return String(index + 1).padStart(2, "0");
}
