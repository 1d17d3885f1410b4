/*
 * Renders the slides that frame the deck: the hero, the optional portal header and the close. Hero
 * and close are fixed to dark and can play a film behind their text, while the portal header takes
 * its colour mode from its index. Addresses are prepared for the place they end up in, such as a
 * style sheet or a link.
 */
import type { PlanOutput, PlanPortal } from "../../../../../common/cowork/plans/marketing-plan.js";
import { linkAddress } from "../../../../../common/web-address.js";
import { type Content, html, type Markup } from "../../markup.js";
import { type SlideContext, slideMode } from "./slide.js";

export function hero(
  { title, positioning, heroImageUrl, heroVideoUrl, heroPosterUrl }: PlanOutput,
  { dna }: SlideContext,
): Markup {
  // The style sheet reads this property for the hero's background and falls back to none without
  // it. A film hides the picture.
  const image = heroImageUrl && html` style="--hero-img:${cssUrl(heroImageUrl)}"`;
  return html`<section class="slide" data-section="hero" data-mode="dark" data-hero="${dna.heroTreatment}" data-layout="${dna.layoutSystem}" data-prose${image}>${scene(heroVideoUrl, heroPosterUrl)}<div class="slide-inner reveal" data-motion="${dna.motionStyle}"><p class="eyebrow mono">Marketing Plan</p><h1>${title}</h1><p class="lead">${positioning}</p></div><span class="scroll-cue" aria-hidden="true"></span></section>`;
}

/** Renders a silent film as decoration. Screen readers skip it. */
function scene(videoUrl: string | undefined, posterUrl: string | undefined): Content {
  const poster = posterUrl && html` poster="${posterUrl}"`;
  return (
    videoUrl &&
    html`<video class="scene" autoplay muted loop playsinline aria-hidden="true"${poster}><source src="${videoUrl}" type="video/mp4"></video>`
  );
}

/** Writes an address for a style sheet, and escapes characters that would end it early. */
function cssUrl(address: string): string {
  // Each match becomes its two-digit hex code: ")" is 41, so "%29", and a line break is 10, so
  // "%0A" thanks to the padding. A percent sign isn't matched, so sequences that are already
  // encoded stay intact.
  const safe = address.replace(
    /[\x00-\x20"'()<>\\]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase().padStart(2, "0")}`,
  );
  return `url("${safe}")`;
}

export function portalHeader(portal: PlanPortal, { dna, index }: SlideContext): Markup {
  return html`<section class="slide" data-section="portal-header" data-mode="${slideMode(dna.colorMode, index)}" data-layout="${dna.layoutSystem}"><div class="slide-inner reveal" data-motion="${dna.motionStyle}">${portalFacts(portal)}</div></section>`;
}

/** Renders whom the plan is for and who sent it. */
export function portalFacts(portal: PlanPortal): Markup {
  const { preparedFor, preparedByName, preparedByTitle, agency, contact } = portal;
  // The title appears only together with a name: both give "name, title", a name alone has no
  // comma, and a title alone leaves the cell out.
  const cells: [string, string | undefined][] = [
    ["Prepared for", preparedFor],
    ["Prepared by", preparedByName && [preparedByName, preparedByTitle].filter(Boolean).join(", ")],
    ["Agency", agency],
    ["Contact", contact],
  ];
  // Cells without a value become falsy and leave no empty label behind.
  const shown = cells.map(
    ([label, value]) => value && html`<div><dt class="label mono">${label}</dt><dd>${value}</dd></div>`,
  );
  return html`<dl class="portal-facts">${shown}</dl>`;
}

export function close(
  { title, cta, brand, closeVideoUrl, closePosterUrl }: PlanOutput,
  { dna }: SlideContext,
): Markup {
  // Uses || so that an empty label gets the default too, not just a missing one.
  const label = cta.label || "Book a strategy call";
  // An address that linkAddress turns down becomes "#", so the button stays but leads nowhere.
  return html`<section class="slide" data-section="close" data-mode="dark" data-layout="${dna.layoutSystem}" data-prose>${scene(closeVideoUrl, closePosterUrl)}<div class="slide-inner reveal" data-motion="${dna.motionStyle}"><p class="eyebrow mono">Let's build it</p><h2 class="section-title">${title}</h2><a class="cta" href="${linkAddress(cta.url) ?? "#"}">${label} <span aria-hidden="true">&rarr;</span></a>${brand && html`<p class="sign-off">${brand}</p>`}</div></section>`;
}
