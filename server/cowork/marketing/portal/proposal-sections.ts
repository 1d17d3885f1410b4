import type { PlanPortal } from "../../../../common/cowork/plans/marketing-plan.js";
import type { PresentationDna } from "../../../../common/cowork/plans/presentation.js";
import type { Proposal } from "../../../../common/cowork/plans/proposal.js";
import { TO_CONFIRM } from "../../../../common/cowork/plans/to-confirm.js";
import { portalFacts } from "../deck/sections/frame.js";
import { type Content, html, joinMarkup, type Markup } from "../markup.js";
import { editionOf } from "./edition.js";

interface Section {
  key: string;
  /** The name in the bar of links. */
  name: string;
  title: string;
  lead?: Content;
  body?: Content;
}

/** Renders a polished proposal: a slide for each part, below a bar with links to them. */
export function renderProposalSections(
  proposal: Proposal,
  { motionStyle, layoutSystem }: PresentationDna,
  portal?: PlanPortal,
): Markup {
  const sections = sectionsOf(proposal);
  const links = sections.map(({ key, name }) => html`<a href="#p-${key}">${name}</a>`);
  const slides = sections.map(
    ({ key, name, title, lead, body }, index) =>
      html`<section class="slide" id="p-${key}" data-proposal-section="${key}" data-mode="${key === "approve" ? "dark" : "light"}" data-layout="${layoutSystem}"${!body && html` data-prose`}><div class="slide-inner reveal" data-motion="${motionStyle}">${index === 0 && portal && portalFacts(portal)}<p class="section-index mono">${String(index + 1).padStart(2, "0")} . ${name}</p><h2 class="section-title">${title}</h2>${lead && html`<p class="lead">${lead}</p>`}${body}</div></section>`,
  );
  return joinMarkup([html`<nav class="parts" aria-label="Proposal">${links}</nav>`, ...slides], "\n");
}

const UNKNOWN = html`<span class="tbc">${TO_CONFIRM}</span>`;

const fact = (text: string): Markup => (text.trim() ? html`${text.trim()}` : UNKNOWN);

function facts(texts: readonly string[], separator: Markup): Markup {
  return texts.length > 0 ? joinMarkup(texts.map(fact), separator.text) : UNKNOWN;
}

const LINE_BREAK = html`<br>`;
const COMMA = html`, `;

function table(columns: readonly string[], rows: readonly (readonly Markup[])[]): Markup {
  const head = columns.map((column) => html`<th scope="col">${column}</th>`);
  // On a narrow screen, each value is shown with its column's name. Tables with two columns don't need that.
  const label = (index: number) => columns.length > 2 && html` data-label="${columns[index]}"`;
  const body = rows.map(
    (cells) => html`<tr>${cells.map((cell, index) => html`<td${label(index)}>${cell}</td>`)}</tr>`,
  );
  const none = html`<tr><td colspan="${columns.length}">${UNKNOWN}</td></tr>`;
  return html`<table><thead><tr>${head}</tr></thead><tbody>${rows.length > 0 ? body : none}</tbody></table>`;
}

function sectionsOf(proposal: Proposal): Section[] {
  const { overview, market, audience, packages, aLaCarte, timelines, strategy, creative } = proposal;
  const segments = audience.segments.map(
    ({ name, description, why }) =>
      html`<article class="card"><h3>${fact(name)}</h3><p>${fact(description)}</p><p class="soft">${fact(why)}</p></article>`,
  );
  return [
    {
      key: "overview",
      name: "Overview",
      title: "Campaign overview",
      lead: fact(overview.narrative),
      body: table(
        ["Detail", "Value"],
        [
          [html`Promotion`, fact(overview.promotion)],
          [html`Eligibility`, fact(overview.eligibility)],
          [html`Locations`, facts(overview.locations, LINE_BREAK)],
          [html`Launch date`, fact(overview.launchDate)],
          [html`Promotional window`, fact(overview.promotionalWindow)],
        ],
      ),
    },
    {
      key: "market",
      name: "Market",
      title: "Competitive context",
      lead: fact(market.narrative),
      body: table(
        ["Competitor", "Term", "Rate", "Min", "Notes"],
        market.competitors.map(({ name, term, rate, min, notes }) =>
          [name, term, rate, min, notes].map(fact),
        ),
      ),
    },
    {
      key: "audience",
      name: "Audience",
      title: "Who we are reaching",
      body: segments.length > 0 ? html`<div class="cards">${segments}</div>` : html`<p>${UNKNOWN}</p>`,
    },
    {
      key: "packages",
      name: "Packages",
      title: "Good, better, best",
      body: table(
        ["Package", "Price", "Summary", "Includes"],
        packages.map(({ name, price, summary, inclusions }) => [
          ...[name, price, summary].map(fact),
          facts(inclusions, COMMA),
        ]),
      ),
    },
    {
      key: "alacarte",
      name: "A La Carte",
      title: "Add-ons",
      body: table(
        ["Item", "Price", "Description"],
        aLaCarte.map(({ name, price, description }) => [name, price, description].map(fact)),
      ),
    },
    {
      key: "timelines",
      name: "Timelines",
      title: "How it rolls out",
      body: table(
        ["Phase", "Dates", "Milestones"],
        timelines.map(({ phase, dates, milestones }) => [
          fact(phase),
          fact(dates),
          facts(milestones, LINE_BREAK),
        ]),
      ),
    },
    {
      key: "strategy",
      name: "Strategy",
      title: "The media plan",
      lead: fact(strategy.narrative),
      body: table(
        ["Channel", "Role", "Budget", "KPI"],
        strategy.channels.map(({ channel, role, budget, kpi }) => [channel, role, budget, kpi].map(fact)),
      ),
    },
    { key: "creative", name: "Creative", title: "Creative approach", lead: fact(creative.approach) },
    {
      key: "approve",
      name: "Approve",
      title: "Ready to approve?",
      lead: "Approve this plan to let the team know you are ready to move forward.",
      body: html`<div class="approval" data-approval="${editionOf(proposal)}"><input type="text" placeholder="Your name" aria-label="Your name" autocomplete="name"><button type="button">Approve this plan</button><p role="status"></p></div>`,
    },
  ];
}
