import type { PresentationDna } from "../../../../../common/cowork/plans/presentation.js";
import { type Content, html, type Markup } from "../../markup.js";

export type SlideMode = "dark" | "light" | "tint";

/** The colours of the slide at an index, in the rhythm of the look. */
export function slideMode(colorMode: PresentationDna["colorMode"], index: number): SlideMode {
  if (index === 0) return "dark";
  if (colorMode === "dark-led") return index % 3 === 2 ? "tint" : "dark";
  if (colorMode === "alternating") return index % 2 === 1 ? "light" : "tint";
  return index % 3 === 0 ? "tint" : "light";
}

/** What a section needs to know of the deck that it becomes part of. */
export interface Place {
  dna: PresentationDna;
  index: number;
}

interface Slide {
  /** As style sheet and scripts know it. */
  name: string;
  title: string;
  label?: Content;
  lead?: Content;
  /** Nothing but text, which some layouts centre. */
  isProse?: boolean;
}

export function slide(
  { dna, index }: Place,
  { name, title, label, lead, isProse }: Slide,
  body: Content,
): Markup {
  return html`<section class="slide" data-section="${name}" data-mode="${slideMode(dna.colorMode, index)}" data-layout="${dna.layoutSystem}"${isProse && html` data-prose`}><div class="slide-inner reveal" data-motion="${dna.motionStyle}">${label && html`<p class="section-index mono">${label}</p>`}<h2 class="section-title">${title}</h2>${lead && html`<p class="lead">${lead}</p>`}${body}</div></section>`;
}

export function list(items: readonly string[], style = "bullets"): Content {
  return items.length > 0 && html`<ul class="${style}">${items.map((item) => html`<li>${item}</li>`)}</ul>`;
}

/** A label and what it stands for; nothing where there is nothing to say. */
export function labelled(label: string, value: Content): Content {
  const isEmpty = !value || (Array.isArray(value) && value.length === 0);
  return !isEmpty && html`<div class="labelled"><p class="label mono">${label}</p>${value}</div>`;
}

export function runningNumber(index: number): string {
  return String(index + 1).padStart(2, "0");
}
