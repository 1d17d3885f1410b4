/*
 * Renders the two sections that can span several slides: the stages of the funnel and the planned
 * channels. Both return an array, and each slide derives its colour mode from the section's index
 * plus its own position. The channel slides share one frame, while their body depends on the
 * channel.
 */
import {
  CHANNELS,
  type Channel,
  type ChannelPlan,
  type ChannelPlans,
  type PlanOutput,
} from "../../../../../common/cowork/plans/marketing-plan.js";
import { type Content, html, type Markup } from "../../markup.js";
import { labelled, list, runningNumber, type SlideContext, slideMode } from "./slide.js";

/** Renders a slide for each stage of the funnel. */
export function funnel({ funnel: stages }: PlanOutput, { dna, index }: SlideContext): Markup[] {
  return stages.map(({ stage, goal, content, channels, kpi }, at) => {
    // The caller advances its index by one for the whole section, so the slides count on from it
    // here. A light-led funnel at index 4 gets light, light and tint.
    const mode = slideMode(dna.colorMode, index + at);
    // Even positions have the large number on the left, odd ones on the right. The style sheet
    // swaps the columns for "r".
    const side = at % 2 === 0 ? "l" : "r";
    return html`<section class="slide" data-section="journey" data-mode="${mode}" data-side="${side}" data-layout="${dna.layoutSystem}"><div class="chapter"><div class="chapter-figure reveal" data-motion="scale-in"><p class="chapter-number">${runningNumber(at)}</p><p class="mono soft">Stage ${at + 1} of ${stages.length}</p></div><div class="chapter-copy reveal" data-motion="${dna.motionStyle}"><p class="eyebrow mono">The buyer journey</p><h2 class="section-title">${stage}</h2><p class="lead">${goal}</p><div class="chapter-columns">${labelled("Content", list(content, "chapter-list"))}${labelled("Channels", list(channels, "chips"))}</div>${kpi && html`<p class="measured">Measured by ${kpi}</p>`}</div></div></section>`;
  });
}

/**
 * The style sheet puts the picture to the right of the text for "tr" and "br" on wide screens.
 */
const CORNERS = ["tl", "tr", "br", "bl"];

/** Renders a slide for each channel. Each picture appears from another corner than the one before. */
export function channels({ channels: plans }: PlanOutput, { dna, index }: SlideContext): Markup[] {
  // The order comes from CHANNELS, not from the plan. Channels without a plan drop out before
  // numbering, so if only email is planned, it gets number 01 and corner "tl".
  const present = CHANNELS.flatMap((channel) => {
    const plan = plans[channel];
    return plan ? [{ channel, plan }] : [];
  });
  return present.map(({ channel, plan }, at) => {
    const mode = slideMode(dna.colorMode, index + at);
    const corner = CORNERS[at % CORNERS.length];
    const title = TITLES[channel];
    const copy = html`<div class="slide-inner reveal" data-motion="${dna.motionStyle}"><p class="section-index mono">Channel strategy &middot; ${runningNumber(at)}</p><h2 class="section-title">${title}</h2>${channelBody(channel, plans)}</div>`;
    // Without a picture this is falsy, and the copy then stands alone without the two-column
    // wrapper.
    const media =
      plan.imageUrl &&
      html`<div class="cine-media" data-corner="${corner}"><img src="${plan.imageUrl}" alt="${title} concept" loading="lazy"></div>`;
    return html`<section class="slide" data-section="channel" data-channel="${channel}" data-mode="${mode}" data-corner="${corner}" data-layout="${dna.layoutSystem}">${media ? html`<div class="channel">${media}${copy}</div>` : copy}</section>`;
  });
}

const TITLES: Record<Channel, string> = { social: "Social", paid: "Paid media", email: "Email", seo: "SEO" };

/**
 * Each condition also tests the plan itself, because comparing the channel's name doesn't tell
 * TypeScript that the matching plan exists.
 */
function channelBody(channel: Channel, { social, paid, email, seo }: ChannelPlans): Content {
  if (channel === "social" && social) {
    const { cadence, platforms, samplePosts } = social;
    return [
      lead(social),
      fact("Cadence", cadence),
      list(platforms, "chips"),
      list(samplePosts, "chan-samples"),
    ];
  }
  if (channel === "paid" && paid) {
    return [lead(paid), fact("Split", paid.budgetSplit), list(paid.placements, "chips")];
  }
  if (channel === "email" && email) {
    return [lead(email), fact("Cadence", email.cadence), list(email.campaigns, "chan-samples")];
  }
  return seo && [lead(seo), list(seo.targetKeywords, "chips"), list(seo.contentThemes, "chan-samples")];
}

const lead = ({ strategy }: ChannelPlan) => html`<p class="lead">${strategy}</p>`;

/**
 * An empty value renders nothing, not even the label. The bdi element keeps a right-to-left value
 * from reordering the label.
 */
const fact = (label: string, value: string) =>
  value && html`<p class="mono accent2">${label} <bdi>${value}</bdi></p>`;
