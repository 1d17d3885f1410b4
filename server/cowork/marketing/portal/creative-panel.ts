import type { CreativeAsset, PlanOutput } from "../../../../common/cowork/plans/marketing-plan.js";
import { html, type Markup } from "../markup.js";

/**
 * Renders the advertisements in their sizes, and the radio script. If there is neither, renders a note for the client.
 */
export function renderCreativeKit({ creativeAssets, radioScript, portal }: PlanOutput): Markup {
  const radio =
    radioScript &&
    html`<div class="radio"><h2 class="section-title">Radio :30 script</h2><p class="lead">${radioScript}</p></div>`;
  if (creativeAssets.length === 0 && !radio) return inProduction("Creative");
  const figures = creativeAssets.map((asset) => figure(asset, portal?.clientLogoUrl));
  return html`<div class="kit">${figures}</div>${radio}`;
}

function figure({ label, iabSize, url }: CreativeAsset, logo: string | undefined): Markup {
  const [, width = "1", height = "1"] = /^(\d+)x(\d+)$/.exec(iabSize) ?? [];
  return html`<figure><div class="ad" style="aspect-ratio:${width}/${height}"><img src="${url}" alt="${label} creative" loading="lazy">${logo && html`<img class="ad-logo" src="${logo}" alt="">`}</div><figcaption>${label} <span class="mono soft">${iabSize}</span></figcaption></figure>`;
}

/** Renders a note for the client that something isn't finished yet. */
export function inProduction(title: string): Markup {
  return html`<div class="in-production"><h2 class="section-title">${title}</h2><p class="lead">In production.</p></div>`;
}
