/*
 * Assembles the deck: hero first, then the portal header if there is one, the sections in the
 * order of the arc, and the close. A running index, passed to each section, drives the alternation
 * of colours.
 */
import type { PlanOutput } from "../../../../../common/cowork/plans/marketing-plan.js";
import type { Depth, PresentationDna } from "../../../../../common/cowork/plans/presentation.js";
import { joinMarkup, type Markup } from "../../markup.js";
import { NARRATIVE_ARCS, PITCH, type SectionKind } from "./arcs.js";
import { channels, funnel } from "./chapters.js";
import { close, hero, portalHeader } from "./frame.js";
import * as ordinary from "./ordinary.js";
import type { SlideContext } from "./slide.js";

type Render = (plan: PlanOutput, context: SlideContext) => Markup | readonly Markup[] | null;

/**
 * The Record type makes the compiler demand a renderer for each section kind.
 */
const SECTIONS: Record<SectionKind, Render> = { ...ordinary, funnel, channels };

/** Renders a plan as slides, in the order of the presentation's narrative arc. A pitch has only some of them. */
export function renderPlanSections(plan: PlanOutput, dna: PresentationDna, depth: Depth): Markup {
  const slides: Markup[] = [hero(plan, { dna, index: 0 })];
  let index = 1;
  if (plan.portal) {
    slides.push(portalHeader(plan.portal, { dna, index }));
    index += 1;
  }
  for (const kind of NARRATIVE_ARCS[dna.narrativeArc]) {
    if (depth === "pitch" && !PITCH.has(kind)) continue;
    // Brings the three possible results to one array: null gives [], one slide [slide], and
    // several stay a flat list.
    const section = [SECTIONS[kind](plan, { dna, index }) ?? []].flat();
    slides.push(...section);
    // An empty section uses up no index, so the alternation has no gaps.
    if (section.length > 0) index += 1;
  }
  slides.push(close(plan, { dna, index }));
  return joinMarkup(slides, "\n");
}
