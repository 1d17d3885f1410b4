/*
 * Renders the sections that take up one slide each. Each function picks its part of the plan,
 * returns null if there is nothing to show, builds cards, rows or cells, and hands them to slide,
 * which adds the frame, the colour mode and the heading. The caller spreads all exports of this
 * module into its table of sections, so their names serve as the section kinds. Traits of the look
 * mostly travel as data attributes, which the style sheet and the scripts can act on.
 */
import type { PlanOutput } from "../../../../../common/cowork/plans/marketing-plan.js";
import { html, type Markup } from "../../markup.js";
import { labelled, list, runningNumber, type SlideContext, slide } from "./slide.js";

/** Renders a section. Returns null if the plan has nothing for it. */
type Section = (plan: PlanOutput, context: SlideContext) => Markup | null;

/**
 * Has no check for empty content, so even the shortest plan keeps a slide between hero and close.
 * The label "01" is fixed and doesn't follow the slide's index.
 */
export const summary: Section = ({ executiveSummary }, context) =>
  slide(
    context,
    { name: "summary", label: "01", title: "Executive summary", lead: executiveSummary, isProse: true },
    null,
  );

export const whyUs: Section = ({ differentiators, brand }, context) => {
  if (differentiators.length === 0) return null;
  // This index numbers the cards from 01. It is unrelated to the section's index in the context,
  // which sets the colours.
  const cards = differentiators.map(
    ({ title, description }, index) =>
      html`<article class="card"><p class="number">${runningNumber(index)}</p><h3>${title}</h3><p>${description}</p></article>`,
  );
  return slide(
    context,
    { name: "why", title: `Why ${brand || "us"}` },
    html`<div class="cards">${cards}</div>`,
  );
};

export const personas: Section = ({ personas: people }, context) => {
  if (people.length === 0) return null;
  // Goes on the grid and on each card, because the style sheet has rules for both: numbered
  // profiles need a grid with one column and cards without a box.
  const { personaTreatment } = context.dna;
  const cards = people.map(
    ({ name, description, needs }, index) =>
      html`<article class="card persona" data-treatment="${personaTreatment}"><p class="number">${runningNumber(index)}</p><div><h3>${name}</h3><p>${description}</p>${needs && html`<p class="needs"><span class="label mono">NEEDS</span> <bdi>${needs}</bdi></p>`}</div></article>`,
  );
  const grid = html`<div class="cards personas" data-treatment="${personaTreatment}">${cards}</div>`;
  return slide(context, { name: "personas", title: "Who we're speaking to" }, grid);
};

export const contentPillars: Section = ({ contentPillars: pillars }, context) => {
  if (pillars.length === 0) return null;
  // An empty list renders as false, and labelled then leaves out its label too, so a pillar
  // without formats has no bare "Formats" heading.
  const cards = pillars.map(
    ({ name, cadence, description, channels, formats, sampleTitles }) =>
      html`<article class="card"><h3>${name}</h3><p class="mono accent2">${cadence}</p><p>${description}</p>${labelled("Channels", list(channels, "chips"))}${labelled("Formats", list(formats, "chips"))}${labelled("For example", list(sampleTitles))}</article>`,
  );
  const lead = "The themes we publish against, where each one runs, and what it looks like.";
  return slide(
    context,
    { name: "pillars", title: "Content map", lead },
    html`<div class="cards">${cards}</div>`,
  );
};

export const sampleMaterials: Section = ({ sampleMaterials: materials }, context) => {
  if (materials.length === 0) return null;
  // The kind is written in lower case because attribute selectors compare such values exactly. The
  // visible tag keeps the plan's spelling.
  const cards = materials.map(
    ({ type, channel, headline, body }) =>
      html`<article class="card material" data-kind="${type.toLowerCase()}"><p class="tag mono">${type}${channel && html` &middot; ${channel}`}</p><h3>${headline}</h3><p>${body}</p></article>`,
  );
  const lead = "Real examples of the copy and creative, not placeholders.";
  return slide(
    context,
    { name: "materials", title: "What we'll actually ship", lead },
    html`<div class="cards">${cards}</div>`,
  );
};

export const adNetworks: Section = ({ adNetworks: networks }, context) => {
  if (networks.length === 0) return null;
  // Targeting is plain text rather than a list, so it is wrapped only if it isn't empty. Otherwise
  // labelled would receive an empty paragraph and still show the label.
  const cards = networks.map(
    ({ network, budget, objective, formats, targeting, sampleAd }) =>
      html`<article class="card"><h3>${network}</h3><p class="mono accent2">${budget}</p><p>${objective}</p>${labelled("Formats", list(formats, "chips"))}${labelled("Targeting", targeting && html`<p>${targeting}</p>`)}<div class="sample-ad"><p class="label mono">Sample ad</p><h4>${sampleAd.headline}</h4><p>${sampleAd.body}</p></div></article>`,
  );
  const lead = "Every network we run, what it's for, and a sample ad.";
  return slide(
    context,
    { name: "ads", title: "Paid media, by network", lead },
    html`<div class="cards">${cards}</div>`,
  );
};

export const keywordStrategy: Section = ({ keywordStrategy: { approach, clusters } }, context) => {
  // The clusters alone decide whether the slide exists. An approach without clusters is not shown.
  if (clusters.length === 0) return null;
  const cards = clusters.map(
    ({ theme, intent, difficulty, keywords }) =>
      html`<article class="card"><h3>${theme}</h3><p class="mono accent2">${intent} &middot; ${difficulty}</p>${list(keywords, "chips")}</article>`,
  );
  return slide(
    context,
    { name: "keywords", title: "Keyword strategy", lead: approach },
    html`<div class="cards">${cards}</div>`,
  );
};

export const blogPlan: Section = ({ blogPlan: { strategy, cadence, posts } }, context) => {
  // As with the keywords, a strategy or cadence without posts gives no slide.
  if (posts.length === 0) return null;
  const rows = posts.map(
    ({ title, targetKeyword, intent }) =>
      html`<li class="row"><h3>${title}</h3><p class="mono accent2">${targetKeyword}</p><p class="soft">${intent}</p></li>`,
  );
  // Built as markup rather than text, so that the cadence can have its own typeface within the
  // lead paragraph.
  const lead = html`${strategy} <span class="mono">${cadence}</span>`;
  return slide(
    context,
    { name: "blog", title: "Editorial & blog plan", lead },
    html`<ul class="rows">${rows}</ul>`,
  );
};

export const siteContent: Section = ({ siteContent: pages }, context) => {
  if (pages.length === 0) return null;
  const cards = pages.map(
    ({ page, purpose, sections }) =>
      html`<article class="card"><h3>${page}</h3><p>${purpose}</p>${list(sections, "chips")}</article>`,
  );
  const lead = "The pages we build and what each one has to do.";
  return slide(
    context,
    { name: "site", title: "Website content", lead },
    html`<div class="cards">${cards}</div>`,
  );
};

export const calendar: Section = ({ contentCalendar }, context) => {
  if (contentCalendar.length === 0) return null;
  const columns = contentCalendar.map(
    ({ period, theme, items }) =>
      html`<article class="column"><p class="period mono">${period}</p><h3>${theme}</h3>${list(items)}</article>`,
  );
  // The columns can be wider than the slide and then scroll sideways. The tabindex lets keyboard
  // users focus the track and scroll it, and the role with its label tells screen readers what
  // they have reached.
  const track = html`<div class="track" tabindex="0" role="group" aria-label="Content calendar">${columns}</div>`;
  return slide(context, { name: "calendar", title: "Content calendar" }, track);
};

export const packages: Section = ({ portal }, context) => {
  // Packages belong to the portal part of the plan, so a plan without a portal has no such slide.
  if (!portal?.packages) return null;
  const cards = portal.packages.map(
    ({ name, price, summary: included }) =>
      html`<article class="card"><h3>${name}</h3><p class="price">${price}</p><p>${included}</p></article>`,
  );
  return slide(context, { name: "packages", title: "Packages" }, html`<div class="cards">${cards}</div>`);
};

export const budget: Section = ({ budget: money }, context) => {
  if (!money) return null;
  const rows = money.allocation.map(
    ({ channel, amount, rationale }) =>
      html`<li class="share"><p class="share-name">${channel}</p><p class="share-amount mono">${amount}</p><div class="bar"><span></span></div><p class="soft">${rationale}</p></li>`,
  );
  // Without an allocation the list is left out, and the slide shows just the total.
  const shares = rows.length > 0 && html`<ul class="shares">${rows}</ul>`;
  // The total comes before the shares in every visualisation. The attribute only changes how the
  // block is styled.
  const block = html`<div class="budget" data-viz="${context.dna.budgetViz}"><p class="total">${money.total}</p>${shares}</div>`;
  return slide(context, { name: "budget", title: "Budget" }, block);
};

export const kpis: Section = ({ kpis: targets }, context) => {
  if (targets.length === 0) return null;
  // The target is both an attribute for the counting script and the visible text, so the slide is
  // complete even if no script runs.
  const cells = targets.map(
    ({ target, metric }) =>
      html`<div class="kpi"><p class="target" data-count="${target}">${target}</p><p class="soft">${metric}</p></div>`,
  );
  // String writes false out as a word. A bare false in a template renders nothing, which the
  // conditional parts of the markup rely on.
  const grid = html`<div class="kpis" data-counters="${String(context.dna.counters)}">${cells}</div>`;
  const lead = "The numbers this plan is built to hit next quarter.";
  return slide(context, { name: "kpis", label: "Targets", title: "What success looks like", lead }, grid);
};

export const timeline: Section = ({ timeline: phases }, context) => {
  if (phases.length === 0) return null;
  const { timelineViz } = context.dna;
  const steps = phases.map(
    ({ phase, duration, milestones }, index) =>
      html`<article class="step"><p class="number">${runningNumber(index)}</p><h3>${phase} <span class="mono soft">${duration}</span></h3>${list(milestones)}</article>`,
  );
  // Only the horizontal track scrolls sideways, so only that one needs keyboard focus and a name.
  // Other forms would just gain a useless tab stop.
  const focusable =
    timelineViz === "horizontal-track" && html` tabindex="0" role="group" aria-label="Roadmap"`;
  return slide(
    context,
    { name: "timeline", title: "Roadmap" },
    html`<div class="timeline" data-viz="${timelineViz}"${focusable}>${steps}</div>`,
  );
};
